export interface Size {
  width: number
  height: number
}

/** In pixels, where the file begins with them. */
export function sizeOfPicture(data: Buffer): Size | undefined {
  try {
    if (data.toString('latin1', 1, 4) === 'PNG') return { width: data.readUInt32BE(16), height: data.readUInt32BE(20) }
    if (data.toString('latin1', 0, 4) === 'GIF8') return { width: data.readUInt16LE(6), height: data.readUInt16LE(8) }
    return data.readUInt16BE(0) === 0xffd8 ? sizeOfPhoto(data) : undefined
  } catch {
    // It ends too early.
    return undefined
  }
}

/** Behind the marks of whatever else the file says of itself. */
function sizeOfPhoto(data: Buffer): Size | undefined {
  for (let at = 2; at + 8 <= data.length; at += 2 + data.readUInt16BE(at + 2)) {
    const kind = data.readUInt16BE(at)
    const isFrame = kind >= 0xffc0 && kind <= 0xffcf && ![0xffc4, 0xffc8, 0xffcc].includes(kind)
    if (isFrame) return { height: data.readUInt16BE(at + 5), width: data.readUInt16BE(at + 7) }
  }
  return undefined
}
