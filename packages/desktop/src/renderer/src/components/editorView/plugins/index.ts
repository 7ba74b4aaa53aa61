/** Everything that connects the engine with the window. A new capability is a file here and a line below. */
import type { ViewPlugin } from '../view'
import { caret } from './caret'
import { cells } from './cells'
import { contents } from './contents'
import { documents } from './documents'
import { editing } from './editing'
import { exporting } from './exporting'
import { find } from './find'
import { language } from './language'
import { links } from './links'
import { name } from './name'
import { pictures } from './pictures'
import { review } from './review'
import { spelling } from './spelling'

export const VIEW_PLUGINS: readonly ViewPlugin[] = [
  name,
  language,
  documents,
  caret,
  links,
  pictures,
  editing,
  cells,
  find,
  review,
  contents,
  exporting,
  spelling,
]
