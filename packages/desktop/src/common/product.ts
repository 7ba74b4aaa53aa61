/*
 * Takes the version from the package manifest, so that it is kept in one place, and sets it beside
 * the fixed names from which links into the documentation are built.
 */
import { version } from '../../package.json'

/** Names, identifiers and outside addresses of the product. */
export const PRODUCT = {
  displayName: 'Folivane',
  appId: 'com.carrowby.folivane',
  homepage: 'https://folivane.example',
  docsBase: 'https://folivane.example/docs',
  repoUrl: 'https://folivane.example/source',
  issuesUrl: 'https://folivane.example/source/issues',
  releasesUrl: 'https://folivane.example/source/releases',
  licenseUrl: 'https://folivane.example/source/licence',
  discussionsUrl: 'https://folivane.example/discussions',
} as const

export const VERSION = version
export const VERSION_STRING = `v${version}`

/**
 * Leading slashes of the slug go: "//setup" and "setup" both end in "/docs/setup".
 */
export const docsUrl = (slug: string): string => `${PRODUCT.docsBase}/${slug.replace(/^\/+/, '')}`
