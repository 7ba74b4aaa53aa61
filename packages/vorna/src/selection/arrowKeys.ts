import { isOsx } from '../config'

export const isSideways = ({ key }: KeyboardEvent) => key === 'ArrowLeft' || key === 'ArrowRight'

/** In texts that are read to the left the arrows to the side change places. */
export const leadsForward = ({ key }: KeyboardEvent, content?: { isRTL: boolean } | null) =>
  key === 'ArrowDown' || key === (content?.isRTL ? 'ArrowLeft' : 'ArrowRight')

/** Backspace and Delete, too. */
export const isByWord = ({ altKey, ctrlKey }: KeyboardEvent) => (isOsx ? altKey : ctrlKey)

/** To the line above or below. */
export const isByLine = ({ key, altKey, ctrlKey, metaKey }: KeyboardEvent) =>
  (key === 'ArrowUp' || key === 'ArrowDown') && !altKey && !ctrlKey && !metaKey
