/*
 * Checks the single rows from which panes are built: what they report, when they report it, and
 * how they follow a stored value that changes from outside. The local show mounts one row with
 * shallow reactive props and collects its reports in an array. Nothing writes a report back into
 * the props, so the stored value changes only when a test does it, and the two directions can be
 * checked apart.
 */
import './fakeBridge'
import { afterEach, beforeEach, describe, expect, it } from 'vitest'
import { userEvent } from 'vitest/browser'
import { type Component, createApp, h, nextTick, shallowReactive } from 'vue'
import { i18n } from '../../src/renderer/src/i18n'
import { FontTextBox, RangeItem, SelectItem, SwitchItem, TextBoxItem } from '../../src/renderer/src/prefComponents/rows'
import { withBundledFonts } from '../../src/renderer/src/prefComponents/rows/fonts'
import { zoomPage } from '../../src/renderer/src/services/pageZoom'
import '../../src/renderer/src/styles/controlKit.css'
import { main } from './fakeBridge'

/**
 * The answer to the request for installed fonts, read at the time of the request. Font tests set
 * it before they mount a row.
 */
let installed: string[] | undefined
let end = () => {}
beforeEach(() => {
  main.invoke['ov::fonts::list'] = () => installed
})
afterEach(() => end())

/** Shows the row as a pane does: with the props that the test changes later. */
function show<Props extends object>(row: Component, given: Props) {
  const props = shallowReactive(given)
  const reported: unknown[] = []
  const root = document.body.appendChild(document.createElement('div'))
  // Spreading the reactive props inside the render function makes a later assignment to them
  // render the row again.
  const app = createApp(() => h(row, { ...props, onChange: (value: unknown) => reported.push(value) })).use(i18n)
  app.mount(root)
  end = () => {
    app.unmount()
    root.remove()
  }
  const input = () => root.querySelector('input') as HTMLInputElement
  return { props, reported, root, input, unmount: () => app.unmount() }
}
const wait = (time: number) => new Promise((done) => setTimeout(done, time))

describe('a text row', () => {
  // Accepts an empty text, or digits directly followed by ch, px or %. So 70ch passes, while 70
  // and 70pxx are refused.
  const WIDTH = /^(?:$|[0-9]+(?:ch|px|%)$)/
  const showWidth = (more = {}) =>
    show(TextBoxItem, { input: '600px', regexValidator: WIDTH, reason: 'A number and a unit', emitTime: 100, ...more })

  it('reports what stands there after a pause, and nothing that is refused', async () => {
    const { reported, input, root } = showWidth()
    await userEvent.fill(input(), '70')
    expect(root.querySelector('.error')).not.toBeNull()
    expect(root.textContent).toContain('A number and a unit')
    // Longer than the pause of 100 ms given as emitTime, so a report of the refused 70 would have
    // arrived by now.
    await wait(150)
    expect(reported).toEqual([])
    await userEvent.type(input(), 'ch')
    expect(root.querySelector('.error')).toBeNull()
    await expect.poll(() => reported).toEqual(['70ch'])
  })

  it('reports an earlier text though the next one is refused, and though the row has gone', async () => {
    const { reported, input, unmount } = showWidth()
    await userEvent.fill(input(), '70px')
    // Makes 70pxx, which is refused. The valid 70px before it is still waiting for its pause, and
    // neither the refusal nor the unmounting may drop it.
    await userEvent.type(input(), 'x')
    unmount()
    await expect.poll(() => reported).toEqual(['70px'])
  })

  it('keeps the words of whoever is typing, and shows the stored text afterwards', async () => {
    const { props, input } = showWidth({ regexValidator: undefined })
    await userEvent.fill(input(), 'half a wo')
    // The stored text changes while the field has the focus. Taking it over at once would wipe out
    // the words being typed, so it appears only after the blur.
    props.input = 'from elsewhere'
    await nextTick()
    expect(input().value).toBe('half a wo')
    await wait(150)
    expect(input().value).toBe('half a wo')
    input().blur()
    await expect.poll(() => input().value).toBe('from elsewhere')
    props.input = 'again'
    await expect.poll(() => input().value).toBe('again')
  })
})

describe('a font row', () => {
  const open = () => [...document.querySelectorAll('.font-autocomplete-popper .family')].map((each) => each.textContent)

  it('offers all families, then those that begin with what is typed, and reports only a pick', async () => {
    // The quotes and the space around Arial are stripped for display. Typing "ar" then matches
    // whatever the case, and the order of the list is kept.
    installed = ['"Arial" ', 'Menlo', 'ARIAL Black']
    const { reported, input } = show(FontTextBox, { value: 'Menlo' })
    await userEvent.click(input())
    await expect.poll(open).toEqual(['Open Sans', 'Arial', 'Menlo', 'ARIAL Black'])
    await userEvent.fill(input(), 'ar')
    await expect.poll(open).toEqual(['Arial', 'ARIAL Black'])
    expect(reported).toEqual([])
    await userEvent.keyboard('{ArrowDown}{Enter}')
    expect(reported).toEqual(['Arial'])
  })

  it('goes back to the stored family when none is picked', async () => {
    // Without a list from the main process the row still offers the bundled family, here the
    // monospaced one.
    installed = undefined
    const { reported, input } = show(FontTextBox, { value: 'Menlo', onlyMonospace: true })
    await userEvent.click(input())
    await expect.poll(open).toEqual(['DejaVu Sans Mono'])
    await userEvent.fill(input(), 'Nonsense')
    input().blur()
    await expect.poll(() => input().value).toBe('Menlo')
    expect(reported).toEqual([])
  })

  // The third case already has Open Sans in second place: it stays there and is not added again.
  it.each([
    [['Arial', 'Times New Roman'], false, ['Open Sans', 'Arial', 'Times New Roman']],
    [['Menlo'], true, ['DejaVu Sans Mono', 'Menlo']],
    [['Arial', 'Open Sans'], false, ['Arial', 'Open Sans']],
  ])('puts the missing family of its kind in front of %j', (names, onlyMonospace, expected) => {
    expect(withBundledFonts(names, onlyMonospace)).toEqual(expected)
  })
})

describe('the other rows', () => {
  it('report a switch as true or false and follow what is stored', async () => {
    const { props, reported, root, input } = show(SwitchItem, { description: 'Auto save', bool: false })
    await userEvent.click(root.querySelector('.el-switch__core') as Element)
    expect(reported).toEqual([true])
    // What was stored in the meantime, and taken back.
    props.bool = true
    // Lets the row render the true first. Without this pause both assignments would fall into one
    // update, and the row would see no change at all.
    await nextTick()
    props.bool = false
    await expect.poll(() => input().checked).toBe(false)
  })

  it('report the value of an entry in its own type', async () => {
    const options = [
      { label: 'Tab', value: 'tab' },
      { label: 'Two', value: 2 },
    ]
    const { reported, root } = show(SelectItem, { value: 'tab', options })
    await userEvent.click(root.querySelector('.el-select__wrapper') as Element)
    // Moves from the first entry to the second. The report has to be the number 2, not the text
    // "2" that a native select would give.
    await userEvent.keyboard('{ArrowDown}{Enter}')
    await expect.poll(() => reported).toEqual([2])
  })

  it('open their lists at the field, however much the window is enlarged', async () => {
    const options = [1, 2].map((value) => ({ label: String(value), value }))
    const { root } = show(SelectItem, { value: 1, options })
    zoomPage(2)
    try {
      const edgesOf = (selector: string) => document.querySelector(selector)?.getBoundingClientRect()
      await userEvent.click(root.querySelector('.el-select__wrapper') as HTMLElement)
      const distance = () => {
        // Yields null until both boxes exist, which keeps the poll going. Then the left edges must
        // agree after rounding, and the list must begin less than 30 pixels below the field.
        const [field, list] = [edgesOf('.el-select__wrapper'), edgesOf('.el-select__popper')]
        return field && list ? [Math.round(list.left - field.left), list.top - field.bottom < 30] : null
      }
      // Undone even when the expectation fails, because the zoom applies to the page that the
      // following tests use.
      await expect.poll(distance).toEqual([0, true])
    } finally {
      zoomPage(1)
    }
  })

  it('report a slider moved by keys, and show no value of 0', async () => {
    const { reported, root } = show(RangeItem, { value: 0, min: 0, max: 2, step: 0.1, unit: 'px' })
    expect(root.querySelector('.value')).toBeNull()
    const handle = root.querySelector<HTMLElement>('[role=slider]')
    handle?.focus()
    // One step of 0.1 from 0. The stored value remains 0 here, so the text 0.1 px comes from the
    // row's own state.
    await userEvent.keyboard('{ArrowRight}')
    await expect.poll(() => reported).toEqual([0.1])
    expect(root.querySelector('.value')?.textContent).toBe('0.1 px')
  })
})
