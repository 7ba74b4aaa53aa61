/** A tree by keyboard: one tab stop, and the arrows, Home, End and the first letters of a name move in it. */
import { computed, type Ref, shallowRef } from 'vue'

export interface TreeItem {
  key: string
  name: string
  /** The outermost items have 1. */
  level: number
  /** Undefined for an item that has nothing below it. */
  isExpanded?: boolean
  /** Among the items beside it, from 1. */
  place?: number
  siblings?: number
}

interface TreeActions<Item> {
  toggle(item: Item): void
  choose(item: Item): void
  reveal(index: number): unknown
}

/** Letters that follow each other faster belong to one name. */
const TYPING_PAUSE = 800
const PAGE = 12

export function useTreeKeys<Item extends TreeItem>(
  id: string,
  items: () => readonly Item[],
  { toggle, choose, reveal }: TreeActions<Item>,
) {
  const activeKey: Ref<string | null> = shallowRef(null)
  const activeIndex = computed(() => items().findIndex(({ key }) => key === activeKey.value))
  /** Where the arrows go on when the active item has gone. */
  let lastIndex = 0
  let typed = ''
  let typedAt = Number.NEGATIVE_INFINITY

  function moveTo(index: number): void {
    const all = items()
    const place = Math.min(Math.max(index, 0), all.length - 1)
    const item = all[place]
    if (!item) return
    activeKey.value = item.key
    reveal(place)
  }

  /** From the active item on, that too while its name is being typed. */
  function find(letter: string): void {
    const now = performance.now()
    typed = now - typedAt > TYPING_PAUSE ? letter : typed + letter
    typedAt = now
    const isRepeated = [...typed].every((other) => other === typed[0])
    const start = isRepeated ? (typed[0] ?? '') : typed
    const all = items()
    const from = activeIndex.value + (isRepeated ? 1 : 0)
    const order = [...all.slice(from), ...all.slice(0, from)]
    const found = order.find(({ name }) => name.toLocaleLowerCase().startsWith(start))
    if (found) moveTo(all.indexOf(found))
  }

  function goIn(item: Item | undefined, index: number): void {
    if (item?.isExpanded === false) toggle(item)
    else if (item?.isExpanded) moveTo(index + 1)
  }
  function goOut(item: Item | undefined, index: number): void {
    if (item?.isExpanded) toggle(item)
    else if (item) moveTo(items().findLastIndex(({ level }, place) => place < index && level < item.level))
  }

  function handleKey(event: KeyboardEvent): void {
    const { key, ctrlKey, metaKey, altKey, isComposing } = event
    // A field in a row has its keys for itself.
    if (event.target !== event.currentTarget || isComposing || ctrlKey || metaKey || altKey) return
    const index = activeIndex.value
    const item = items()[index]
    if (item) lastIndex = index
    const isTyping = performance.now() - typedAt < TYPING_PAUSE
    const moves: Record<string, () => void> = {
      ArrowDown: () => moveTo(item ? index + 1 : lastIndex),
      ArrowUp: () => moveTo(lastIndex - 1),
      PageDown: () => moveTo(index + PAGE),
      PageUp: () => moveTo(index - PAGE),
      Home: () => moveTo(0),
      End: () => moveTo(items().length - 1),
      ArrowRight: () => goIn(item, index),
      ArrowLeft: () => goOut(item, index),
      Enter: () => item && choose(item),
      ...(!isTyping && { ' ': () => item && choose(item) }),
    }
    const move = moves[key]
    if (!move && [...key].length > 1) return
    event.preventDefault()
    event.stopPropagation()
    if (move) {
      typedAt = Number.NEGATIVE_INFINITY
      move()
    } else find(key.toLocaleLowerCase())
  }

  /** Screen readers are told by id which item is active: the focus stays on the tree. */
  const idOf = (key: string): string => `${id}-${encodeURIComponent(key)}`
  /** What a row's element needs to be an item of the tree. */
  const itemAttributes = ({ key, level, place, siblings, isExpanded }: Item) => ({
    id: idOf(key),
    role: 'treeitem',
    tabindex: -1,
    'data-key': key,
    'aria-level': level,
    'aria-posinset': place,
    'aria-setsize': siblings,
    'aria-expanded': isExpanded,
  })
  const activeId = computed(() => (activeIndex.value < 0 ? undefined : idOf(activeKey.value ?? '')))
  function enter(): void {
    if (activeIndex.value < 0) moveTo(0)
  }

  return { activeKey, activeId, itemAttributes, handleKey, enter }
}
