/** Lucide's icons as components: those that the engine draws too, so that a page reads them once. */
import * as lucide from 'lucide'
import { type FunctionalComponent, h } from 'vue'

export type IconComponent = FunctionalComponent<{ size?: number }>

/**
 * The shapes are drawn on a grid of 24 by 24, whatever the size of the icon, and the stroke scales
 * with them: at size 12 a line is 1 pixel wide. An icon takes the text colour of its surroundings.
 * It is hidden from screen readers, so a button that shows nothing else needs a name of its own.
 */
const STROKES = {
  xmlns: 'http://www.w3.org/2000/svg',
  viewBox: '0 0 24 24',
  fill: 'none',
  stroke: 'currentColor',
  'stroke-width': 2,
  'stroke-linecap': 'round',
  'stroke-linejoin': 'round',
  'aria-hidden': 'true',
}

/* @__NO_SIDE_EFFECTS__ */
function toComponent(shapes: lucide.IconNode): IconComponent {
  // The nodes are made anew at each rendering, since Vue does not allow one node to stand in two
  // places of a page. Only the shapes are shared.
  const icon: IconComponent = ({ size = 24 }) =>
    h(
      'svg',
      { ...STROKES, width: size, height: size },
      shapes.map(([tag, attributes]) => h(tag, attributes)),
    )
  // Once this is declared, Vue takes the size as a property and passes the other attributes on to
  // the svg element. Without it, a functional component passes on only class, style and listeners.
  icon.props = ['size']
  return icon
}

/**
 * The mark on the function tells the bundler that a call whose result nobody uses can be dropped,
 * so an icon that no view imports need not reach the page.
 */
export const ArrowDown = toComponent(lucide.ArrowDown)
export const ArrowLeft = toComponent(lucide.ArrowLeft)
export const ArrowUp = toComponent(lucide.ArrowUp)
export const Bold = toComponent(lucide.Bold)
export const BookOpen = toComponent(lucide.BookOpen)
export const CaseSensitive = toComponent(lucide.CaseSensitive)
export const Check = toComponent(lucide.Check)
export const ChevronDown = toComponent(lucide.ChevronDown)
export const ChevronRight = toComponent(lucide.ChevronRight)
export const CirclePause = toComponent(lucide.CirclePause)
export const Ellipsis = toComponent(lucide.Ellipsis)
export const FileInput = toComponent(lucide.FileInput)
export const FileOutput = toComponent(lucide.FileOutput)
export const FileText = toComponent(lucide.FileText)
export const Folder = toComponent(lucide.Folder)
export const Highlighter = toComponent(lucide.Highlighter)
/**
 * A module that imports this under its own name can no longer reach the browser's Image
 * constructor by that name.
 */
export const Image = toComponent(lucide.Image)
export const Info = toComponent(lucide.Info)
export const Italic = toComponent(lucide.Italic)
export const Keyboard = toComponent(lucide.Keyboard)
export const Link = toComponent(lucide.Link)
export const List = toComponent(lucide.List)
export const ListChecks = toComponent(lucide.ListChecks)
export const ListOrdered = toComponent(lucide.ListOrdered)
export const MessageSquarePlus = toComponent(lucide.MessageSquarePlus)
export const Paintbrush = toComponent(lucide.Paintbrush)
export const PanelLeftClose = toComponent(lucide.PanelLeftClose)
export const PanelLeftOpen = toComponent(lucide.PanelLeftOpen)
export const PanelRight = toComponent(lucide.PanelRight)
export const PenLine = toComponent(lucide.PenLine)
export const Pencil = toComponent(lucide.Pencil)
export const Plus = toComponent(lucide.Plus)
export const Redo2 = toComponent(lucide.Redo2)
export const RefreshCw = toComponent(lucide.RefreshCw)
export const Regex = toComponent(lucide.Regex)
export const Replace = toComponent(lucide.Replace)
export const ReplaceAll = toComponent(lucide.ReplaceAll)
export const RotateCcw = toComponent(lucide.RotateCcw)
export const Save = toComponent(lucide.Save)
export const Search = toComponent(lucide.Search)
export const Settings = toComponent(lucide.Settings)
export const Strikethrough = toComponent(lucide.Strikethrough)
export const Table = toComponent(lucide.Table)
export const Trash2 = toComponent(lucide.Trash2)
export const Underline = toComponent(lucide.Underline)
export const Undo2 = toComponent(lucide.Undo2)
export const WholeWord = toComponent(lucide.WholeWord)
export const X = toComponent(lucide.X)
