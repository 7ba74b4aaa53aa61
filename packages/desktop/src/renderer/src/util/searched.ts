import { deburr } from 'es-toolkit'

/** In small letters without accents: whoever looks for "ecran" means "Écran". */
export const searched = (text: string): string => deburr(text).toLowerCase()
