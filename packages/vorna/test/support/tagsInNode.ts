/** Tags are read by the page's parser: where there is no page, this one knows those with plain attributes. */
export function tagsInNode() {
  globalThis.DOMParser ??= class {
    parseFromString(html: string) {
      const [, name] = /^<([a-z][a-z\d-]*)/i.exec(html) ?? []
      const attributes = [...html.matchAll(/ ([a-z-]+)="([^"]*)"/g)].map(([, name, value]) => ({ name, value }))
      return { body: { firstElementChild: name ? { tagName: name.toUpperCase(), attributes } : null } }
    }
  } as unknown as typeof DOMParser
}
