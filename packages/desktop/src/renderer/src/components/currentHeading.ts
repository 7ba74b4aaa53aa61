/** Where the reader is in the table of contents: the place of the heading that the top of the window lies under. */
import { shallowRef } from 'vue'

export const currentHeading = shallowRef(-1)
