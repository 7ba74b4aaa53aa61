/** Paper shows of servers only what could go into a file for others: nothing of this machine and its neighbours. */
import { addressesIn } from 'vorna/utils'
import { ipc } from '../../../services/bridge'

const isOfServer = (address: string) => /^https?:/i.test(address.trim())

/** The page is not shown yet: its pictures hold themselves then, and nothing else in it asks anybody. */
export async function ownPictures(page: Element): Promise<void> {
  const pictures: Array<{ attribute: Attr; address: string }> = []
  for (const element of page.querySelectorAll('*')) {
    for (const attribute of [...element.attributes]) {
      const { name, value } = attribute
      if ((name === 'href' && element.matches('a, area')) || !addressesIn(name, value).some(isOfServer)) continue
      if (name !== 'srcset' && isOfServer(value)) pictures.push({ attribute, address: value.trim() })
      else element.removeAttribute(name)
    }
  }
  // Only drawings bring sheets, which were read and written anew by the browser.
  for (const sheet of page.querySelectorAll('style'))
    sheet.textContent = sheet.textContent.replace(/url\("https?:(?:[^"\\]|\\.)*"\)/gi, 'none')
  if (pictures.length === 0) return
  const addresses = [...new Set(pictures.map(({ address }) => address))]
  const found = await ipc.invoke('ov::read-pictures', addresses)
  for (const { attribute, address } of pictures) attribute.value = found[addresses.indexOf(address)] ?? ''
}
