/** The renderer of sequence diagrams looks for its own libraries among the page's globals. */
import Raphael from 'raphael'
import underscore from 'underscore'

Object.assign(globalThis, { Raphael, _: underscore })
