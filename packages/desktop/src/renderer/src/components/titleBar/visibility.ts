/** The system draws a native title bar itself, but on macOS ours goes with either style. */
export const shouldShowInAppTitleBar = (style: string | null | undefined, isOsx: boolean): boolean =>
  style !== 'native' || isOsx
