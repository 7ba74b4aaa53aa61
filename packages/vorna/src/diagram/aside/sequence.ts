import './sequenceNeeds'
import diagrams from '@rokt33r/js-sequence-diagrams/dist/sequence-diagram-raphael.js'
import Raphael from 'raphael'

// With its own outlines the library draws only the letters that they have. From a font of the page, all others fall
// back to those of the system.
Reflect.deleteProperty(Raphael, 'fonts')

/** The renderer of sequence diagrams. */
export const sequence = diagrams
