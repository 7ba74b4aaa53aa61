/** Every window loads the same page; its type decides which root view the page shows. */
import type { RouteComponent, RouteRecordRaw } from 'vue-router'
import * as views from './views'

/** The preferences window opens on a pane of its own only for the spelling settings. */
export const parseSettingsPage = (type: string | null): string =>
  type?.endsWith('/spelling') ? '/preference/spelling' : '/preference'

const panes: Record<string, RouteComponent> = {
  general: views.General,
  editor: views.EditorPane,
  markdown: views.Markdown,
  spelling: views.SpellingPane,
  theme: views.ThemePane,
  image: views.ImagePane,
  keybindings: views.KeybindingsPane,
}

export const routes = (type: string | null): RouteRecordRaw[] => [
  { path: '/', redirect: type === 'editor' ? '/editor' : parseSettingsPage(type) },
  { path: '/editor', component: views.MainWindowRoot },
  {
    path: '/preference',
    component: views.PreferenceContainer,
    children: [
      { path: '', component: views.General },
      ...Object.entries(panes).map(([path, component]) => ({ path, name: path, component })),
    ],
  },
]
