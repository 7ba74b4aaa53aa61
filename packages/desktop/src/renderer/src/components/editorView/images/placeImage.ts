/** Puts pictures into folders and hands them to uploaders. Answers what a document writes as their source. */

import { fileUtils, path, uploader } from '../../../services/bridge'
import type { PreferencesState } from '../../../store/preferences'

/** A path, or an address that is left as it is, or a file that the page holds itself. */
export type Image = string | File

const bytesOf = async (file: File): Promise<Uint8Array> => new Uint8Array(await file.arrayBuffer())

const EXTENSIONS: Readonly<Record<string, string>> = { jpeg: 'jpg', 'svg+xml': 'svg', 'x-icon': 'ico' }

/** Null for anything but a picture that an address holds itself. */
export function fileOfDataAddress(address: string): File | null {
  const [start = '', type = ''] = /^data:image\/([a-z\d.+-]+);base64,/i.exec(address) ?? []
  if (!start) return null
  const characters = atob(address.slice(start.length))
  const bytes = new Uint8Array(characters.length)
  // A call for each of millions would be felt.
  for (let index = 0; index < characters.length; index++) bytes[index] = characters.charCodeAt(index)
  const name = type.toLowerCase()
  return new File([bytes], `pasted.${EXTENSIONS[name] ?? name}`, { type: `image/${name}` })
}

/** The SHA-1 digest of a text in lower-case hexadecimal digits. */
async function getContentHash(text: string): Promise<string> {
  const digest = await crypto.subtle.digest('SHA-1', new TextEncoder().encode(text))
  return [...new Uint8Array(digest)].map((byte) => byte.toString(16).padStart(2, '0')).join('')
}

/**
 * Relative to the folder of `currentPathname` if that is wished and known, else absolute. A text that names no
 * picture on the disk comes back unchanged.
 */
export async function moveImageToFolder(
  pathname: string,
  image: Image,
  outputDir: string,
  isRelative = false,
  currentPathname: string | null = null,
): Promise<string> {
  await fileUtils.ensureDir(outputDir)
  const written = (placed: string) =>
    isRelative && currentPathname ? path.relative(path.dirname(currentPathname), placed) : placed

  if (typeof image !== 'string') {
    const bytes = await bytesOf(image)
    const name = `${timeStamp()}-${image.name}`
    return written(await placeInTurn(outputDir, name, (target) => fileUtils.writeFile(target, bytes)))
  }
  if (/^(?:https?|data):/i.test(image)) return image
  const source = path.resolve(path.dirname(pathname), image)
  if (!(await fileUtils.isImageFile(source))) return image
  if (source === path.join(outputDir, path.basename(source))) return written(source)
  const name = (await getContentHash(source)) + path.extname(source)
  return written(await placeInTurn(outputDir, name, (target) => fileUtils.copy(source, target)))
}

let lastPlaced: Promise<unknown> = Promise.resolve()

/** Under the next free name. One after the other, so that two pictures never find the same name free. */
function placeInTurn(folder: string, name: string, write: (target: string) => Promise<void>): Promise<string> {
  const placed = lastPlaced.then(async () => {
    const { name: stem, ext } = path.parse(name)
    let target = path.join(folder, name)
    for (let count = 1; await fileUtils.pathExists(target); count++)
      target = path.join(folder, `${stem}-${count}${ext}`)
    await write(target)
    return target
  })
  lastPlaced = placed.catch(() => {
    // The next one is not concerned.
  })
  return placed
}

/** By the clock of the user: "2024-03-05-14-07-09". */
function timeStamp(now = new Date()): string {
  const parts = [now.getMonth() + 1, now.getDate(), now.getHours(), now.getMinutes(), now.getSeconds()]
  return [now.getFullYear(), ...parts.map((part) => String(part).padStart(2, '0'))].join('-')
}

/** Rejects with what the uploader said. */
export async function uploadImage(
  pathname: string,
  image: Image,
  { currentUploader, cliScript = '' }: Pick<PreferencesState, 'currentUploader' | 'cliScript'>,
): Promise<string> {
  const isPath = typeof image === 'string'
  return uploader.uploadImage({
    pathname,
    image: isPath ? image : { data: await bytesOf(image), name: image.name },
    isPath,
    preferences: { currentUploader, cliScript },
  })
}
