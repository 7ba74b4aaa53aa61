import { fileUtils, path } from '../services/bridge'

/** A new name for a document: without an extension it would be none any more, and nobody could open it. */
export const keepExtension = (name: string, oldName: string): string =>
  fileUtils.hasMarkdownExtension(oldName) && !fileUtils.hasMarkdownExtension(name) ? name + path.extname(oldName) : name
