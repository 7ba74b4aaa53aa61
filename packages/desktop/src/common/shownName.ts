/**
 * A file name as people read it. Signs in it that turn the direction of writing would show "a\u202Egpj.md" as "adm.jpg":
 * they show as unreadable ones. Names in Arabic or Hebrew need none of them.
 */
export const shownName = (name: string): string => name.replace(/[\u202A-\u202E\u2066-\u2069]/g, '\uFFFD')
