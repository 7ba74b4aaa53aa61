/** The icons of languages. Its style sheet brings fonts along: load this module when icons are first shown. */
import { db } from 'file-icons-js'
import 'file-icons-js/css/style.css'

/** The classes that draw the icon, its colour among them. */
export const languageIconClasses = (name: string): string | undefined => db.matchLanguage(name)?.getClass(0)
