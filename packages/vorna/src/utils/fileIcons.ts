/** The icons of file types. Its style sheet brings fonts along: load this module when icons are first shown. */
import { getClassWithColor } from 'file-icons-js'
import 'file-icons-js/css/style.css'

/** The classes that draw the icon, its colour among them. A type without one looks like a Markdown file. */
export const getFileIconClasses = (name: string): string =>
  getClassWithColor(name || 'mock.md') ?? getClassWithColor('mock.md') ?? ''
