/** What is printed on the keys of each language, where it is not the English word. */
const NAMES: Readonly<Record<string, Readonly<Record<string, string>>>> = {
  de: {
    ctrl: 'Strg',
    shift: 'Umschalt',
    delete: 'Entf',
    insert: 'Einfg',
    backspace: 'Rücktaste',
    space: 'Leertaste',
    enter: 'Eingabe',
    home: 'Pos1',
    end: 'Ende',
    pageup: 'Bild auf',
    pagedown: 'Bild ab',
    printscreen: 'Druck',
  },
  fr: {
    shift: 'Maj',
    delete: 'Suppr',
    insert: 'Inser',
    backspace: 'Retour arrière',
    space: 'Espace',
    enter: 'Entrée',
    escape: 'Échap',
    home: 'Début',
    end: 'Fin',
    pageup: 'Pg préc',
    pagedown: 'Pg suiv',
    printscreen: 'Impr écran',
  },
  es: {
    shift: 'Mayús',
    delete: 'Supr',
    backspace: 'Retroceso',
    space: 'Espacio',
    enter: 'Intro',
    home: 'Inicio',
    end: 'Fin',
    pageup: 'Re Pág',
    pagedown: 'Av Pág',
    printscreen: 'Impr Pant',
  },
}
const ALIASES: Readonly<Record<string, string>> = { control: 'ctrl', cmdorctrl: 'ctrl', commandorcontrol: 'ctrl' }

/** "Ctrl+Shift+S" is "Strg+Umschalt+S" in German. Keys without a name of their own stay as they are. */
export function inKeysOf(language: string, accelerator: string): string {
  const names = NAMES[language]
  if (!names) return accelerator
  const nameOf = (key: string) => names[ALIASES[key.toLowerCase()] ?? key.toLowerCase()] ?? key
  return accelerator
    .split(/\+(?!$)/)
    .map(nameOf)
    .join('+')
}
