/** What the page and the frame that draws a diagram tell each other. */
import type { DiagramType } from '../../types'

export interface IDrawing {
  type: Extract<DiagramType, 'mermaid' | 'flowchart' | 'sequence'>
  code: string
  theme: string | undefined
  /** Of diagrams that fill their place, in pixels. */
  width: number
  /** That of the text around the drawing, where the renderer lets one choose. */
  fontFamily: string | undefined
  /** Servers, for the pictures in it. */
  mayAsk: boolean
}

export interface IDrawingRequest extends IDrawing {
  /** The `font` of everything else. */
  font: string
  fonts: IFontFile[]
}

/** A font of the page. The frame has only those of the system. */
export interface IFontFile {
  family: string
  bytes: ArrayBuffer
  descriptors: FontFaceDescriptors
}

export type DrawingAnswer = { t: 'ready' } | { t: 'drawn'; markup: string } | { t: 'failed'; message: string }
