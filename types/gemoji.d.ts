/** The same module a second time, for those who load it late: the text needs only its names, and at once. */
declare module 'gemoji?catalogue' {
  export * from 'gemoji'
}
