import { CLASS_NAMES } from '../../config'
import { h } from '../elements'

const PAIR = 'vn-ruby-pair'

/**
 * One annotation over one text, with as few nodes as it takes: hundreds of them fill the window, and at each key the
 * browser goes through all that stand before the caret. Until that comes near it stands for its source.
 */
export function rubyPair(raw: string, start: number, words: string, annotation: string): HTMLElement {
  return h('ruby', [CLASS_NAMES.VN_RUBY_RENDER, PAIR], [words], {
    contenteditable: 'false',
    'data-start': start + '<ruby>'.length,
    'data-end': start + raw.length - '</ruby>'.length,
    'data-annotation': annotation,
    'data-raw': raw,
  })
}

/** The source that an element stands for. */
export const sourceOfPair = (element: Element): string | null =>
  element.classList.contains(PAIR) ? element.getAttribute('data-raw') : null

/** Near the caret each has its source beside it, as any other ruby, and its annotation is an element. */
export function spellOutPairs(root: ParentNode) {
  for (const pair of root.querySelectorAll<HTMLElement>(`.${PAIR}[data-raw]`)) {
    const { raw = '', annotation = '' } = pair.dataset
    const classes = [CLASS_NAMES.VN_HIDE, CLASS_NAMES.VN_REMOVE, CLASS_NAMES.VN_RUBY_TEXT]
    pair.before(h('span', classes, [raw], { 'aria-hidden': 'true' }))
    pair.append(h('rt', [], [annotation]))
    pair.removeAttribute('data-raw')
    pair.removeAttribute('data-annotation')
  }
}
