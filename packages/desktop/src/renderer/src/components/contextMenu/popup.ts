/**
 * Menus at the pointer, shown by the main process. It gets plain entries with ids of ours and answers with
 * the chosen id; what an entry does never leaves the page.
 */
import type { PopupMenuItem as TemplateItem } from '../../../../common/records'
import { desktop, ipc } from '../../services/bridge'

type Click = () => unknown

export interface PopupMenuItem extends Omit<TemplateItem, 'submenu'> {
  submenu?: MenuItems
  click?: Click
}
type MenuItems = ReadonlyArray<PopupMenuItem | null | undefined>
type Handlers = Map<string, Click | undefined>

/** Never given twice in a page, so that a late answer cannot choose from another menu. */
let nextItemId = 1

function serialize(items: MenuItems, handlers: Handlers): TemplateItem[] {
  return items.flatMap((item): TemplateItem[] => {
    if (!item) return []
    if (item.type === 'separator') return [{ type: 'separator' }]
    const number = `mi-${nextItemId++}`
    const id = item.id ? `${item.id}-${number}` : number
    handlers.set(id, item.click)
    const { label, type, accelerator, enabled, checked, submenu } = item
    return [
      {
        id,
        label,
        type,
        accelerator,
        enabled: enabled !== false,
        checked: Boolean(checked),
        submenu: submenu && serialize(submenu, handlers),
      },
    ]
  })
}

export function popupContextMenu(items: MenuItems, position: { x: number; y: number }): void {
  const handlers: Handlers = new Map()
  const template = serialize(items, handlers)
  // Before the request goes out: no answer can be missed.
  const stopClicks = ipc.on('ov::menu::click', (_event, choice) => {
    try {
      handlers.get(choice?.id ?? '')?.()
    } catch (error) {
      console.error('A menu entry failed:', error)
    }
  })
  const stopClosed = ipc.on('ov::menu::closed', () => {
    stopClicks()
    stopClosed()
    handlers.clear()
  })
  desktop.windowControl.popupMenu(template, position)
}
