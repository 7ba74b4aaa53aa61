/*
 * Keeps classes on the page's body in step with the preferences and the window's width. The layout
 * store is also told whether the window is narrow or focus mode is on.
 */
import { onBeforeUnmount, ref, watch } from 'vue'
import { useLayoutStore } from '../store/layout'
import { usePreferencesStore } from '../store/preferences'

const NARROW_QUERY = '(max-width: 900px)'

/** What the whole window shows differently stands on its body, where the style sheets look for it. */
export function followWindowClasses(): void {
  const preferences = usePreferencesStore()
  const follow = (name: string, isOn: () => boolean) =>
    watch(isOn, (on) => document.body.classList.toggle(name, on), { immediate: true })
  follow('ov-number-headings', () => preferences.numberHeadings)
  follow('ov-number-equations', () => preferences.numberEquations)
  follow('ov-focus-mode', () => preferences.focus)

  const narrow = matchMedia(NARROW_QUERY)
  const isNarrow = ref(narrow.matches)
  const fold = () => {
    // The toggle returns whether the class is now set, so the ref and the class cannot differ.
    isNarrow.value = document.body.classList.toggle('ov-narrow', narrow.matches)
  }
  fold()
  watch(() => isNarrow.value || preferences.focus, useLayoutStore().FOLD, { immediate: true })
  narrow.addEventListener('change', fold)
  // The media query would otherwise go on calling fold after the component is gone.
  onBeforeUnmount(() => narrow.removeEventListener('change', fold))
}
