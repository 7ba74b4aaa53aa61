/** How an editor window is laid out: side bar, its column and width, tab bar. */
import { defineStore } from 'pinia'
import type { BufferedState, RightColumn, ViewLayout } from '../../../common/records'
import { usePreferencesStore } from './preferences'

type BufferedLayout = NonNullable<BufferedState['layout']>
interface Layout extends ViewLayout {
  sideBarWidth?: number
}

const DEFAULT_SIDE_BAR_WIDTH = 244
export const MIN_SIDE_BAR_WIDTH = 220
/** Of the icons alone. */
const RAIL_WIDTH = 54
/** Without a column there is nothing to see. */
const EMPTY_WIDTH = 45
const WIDTH_KEY = 'side-bar-width'
const COLLAPSED_KEY = 'side-bar-collapsed'

/** A width that was never stored counts as 0. */
export function normalizeSideBarWidth(value: unknown): number {
  const width = Number(value)
  return Number.isFinite(width) ? Math.max(width, MIN_SIDE_BAR_WIDTH) : DEFAULT_SIDE_BAR_WIDTH
}

function createBufferedLayoutState(layout: Layout | null | undefined): BufferedLayout | null {
  if (typeof layout !== 'object' || layout === null) return null
  return {
    rightColumn: layout.rightColumn,
    showSideBar: Boolean(layout.showSideBar),
    showTabBar: Boolean(layout.showTabBar),
    sideBarWidth: normalizeSideBarWidth(layout.sideBarWidth),
  }
}

// Read while the page's code loads, so that the first frame already has the right width.
const startWidth = normalizeSideBarWidth(localStorage.getItem(WIDTH_KEY))
const startCollapsed = localStorage.getItem(COLLAPSED_KEY) === '1'

export const useLayoutStore = defineStore('layout', {
  state: () => ({
    /** The window knows what it is to show; until then it shows a placeholder. */
    isStarted: false,
    rightColumn: 'files' as RightColumn,
    showSideBar: false,
    showTabBar: false,
    sideBarWidth: startWidth,
    sidebarCollapsed: startCollapsed,
    /** The window has no room for more than the icons, or somebody wants quiet. */
    isFolded: false,
    /** Somebody wants to use it all the same. */
    isCalled: false,
    /** It is as the last start has left it, and nobody has asked for anything yet. */
    isRestored: false,
  }),

  getters: {
    /** Only the icons are shown. */
    isRail: ({ sidebarCollapsed, isFolded, isCalled, rightColumn }): boolean =>
      sidebarCollapsed || (isFolded && (!isCalled || rightColumn === '')),
    effectiveSideBarWidth({ showSideBar, rightColumn, sideBarWidth }): number {
      if (!showSideBar) return 0
      if (this.isRail) return RAIL_WIDTH
      return rightColumn === '' ? EMPTY_WIDTH : sideBarWidth
    },
  },

  actions: {
    SET_LAYOUT(layout: Layout) {
      const { rightColumn, showSideBar, showTabBar, sideBarWidth } = layout
      this.isRestored = false
      if (showSideBar !== undefined) {
        usePreferencesStore().SET_SINGLE_PREFERENCE({ type: 'sideBarVisibility', value: Boolean(showSideBar) })
        this.showSideBar = Boolean(showSideBar)
      }
      if (rightColumn !== undefined) this.rightColumn = rightColumn
      if (showTabBar !== undefined) this.showTabBar = Boolean(showTabBar)
      if (sideBarWidth !== undefined) this.sideBarWidth = sideBarWidth
    },

    /** Somebody wants to use it: a rail of icons would not do. */
    SHOW_COLUMN(rightColumn: RightColumn) {
      if (this.isRail) this.TOGGLE_SIDEBAR_COLLAPSED()
      this.SET_LAYOUT({ rightColumn, showSideBar: true })
    },

    TOGGLE_LAYOUT_ENTRY(entry: 'showSideBar' | 'showTabBar') {
      if (entry === 'showSideBar') {
        this.showSideBar = !this.showSideBar
        usePreferencesStore().SET_SINGLE_PREFERENCE({ type: 'sideBarVisibility', value: this.showSideBar })
      } else this.showTabBar = !this.showTabBar
    },

    CHANGE_SIDE_BAR_WIDTH(width: unknown) {
      this.sideBarWidth = normalizeSideBarWidth(width)
      localStorage.setItem(WIDTH_KEY, String(this.sideBarWidth))
    },
    FOLD(isFolded: boolean) {
      this.isFolded = isFolded
      this.isCalled = false
    },
    TOGGLE_SIDEBAR_COLLAPSED() {
      this.isCalled = this.isRail
      // What is folded for a while stays as it was chosen for later.
      if (this.isFolded && !this.sidebarCollapsed) return
      this.sidebarCollapsed = !this.sidebarCollapsed
      localStorage.setItem(COLLAPSED_KEY, this.sidebarCollapsed ? '1' : '0')
    },

    /** As the menu does: choosing the column that is shown closes it. */
    CHANGE_LAYOUT(layout: ViewLayout) {
      const { rightColumn } = layout
      const isShown = rightColumn === this.rightColumn && this.showSideBar && !this.isRail
      this.SET_LAYOUT(layout)
      if (rightColumn && isShown) this.SET_LAYOUT({ rightColumn: '' })
      else if (rightColumn) this.SHOW_COLUMN(rightColumn)
    },

    CREATE_BUFFERED_STATE(): BufferedLayout | null {
      return createBufferedLayoutState(this.$state)
    },
    RESTORE_BUFFERED_STATE(stored: Layout | null | undefined) {
      const layout = createBufferedLayoutState(stored)
      if (!layout) return
      this.CHANGE_SIDE_BAR_WIDTH(layout.sideBarWidth)
      const { rightColumn, showSideBar, showTabBar } = layout
      this.SET_LAYOUT({ rightColumn, showSideBar, showTabBar })
      this.isRestored = true
    },
  },
})
