/** Runs in a page that is about to be printed. */
import { fitToPaper } from '../../common/paper'

fitToPaper(document)
