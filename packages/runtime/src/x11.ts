/**
 * A few words of the X protocol. Nothing that is installed everywhere speaks to the window manager, and the
 * libraries for it bring all of the protocol.
 */
import { once } from 'node:events'
import { readFileSync } from 'node:fs'
import { createConnection, type Socket } from 'node:net'
import { homedir, hostname } from 'node:os'
import { join } from 'node:path'

/** A server that does not answer, in milliseconds. */
const PATIENCE = 2000
const COOKIE = 'MIT-MAGIC-COOKIE-1'

const INTERN_ATOM = 16
const GET_PROPERTY = 20
const GET_GEOMETRY = 14
const SEND_EVENT = 25
const TRANSLATE_COORDINATES = 40
const CLIENT_MESSAGE = 33
/** Those of a window manager: it asked for both. */
const TO_WINDOW_MANAGER = 0x180000

/**
 * X counts in units of four bytes, so data is filled up with zeros: 18 bytes get `-18 & 3`, that
 * is 2, more, and 20 get none.
 */
const padded = (data: Buffer): Buffer => Buffer.concat([data, Buffer.alloc(-data.length & 3)])
const words = (...values: number[]): Buffer => Buffer.from(Uint32Array.from(values).buffer)

/** "host:display.screen", where no host means this machine. */
function parseDisplay(display: string): { host: string; number: number } {
  // ":1.0" gives an empty host and number 1; the screen is matched but dropped.
  const [, host = '', number] = /^(.*):(\d+)(?:\.\d+)?$/.exec(display) ?? []
  if (number === undefined) throw new Error(`"${display}" names no display.`)
  return { host: host === 'unix' ? '' : host, number: Number(number) }
}

/** What the server wants to hear before it listens; empty when nobody has left a word. */
function readCookie(number: number): Buffer {
  let data: Buffer
  try {
    data = readFileSync(process.env.XAUTHORITY || join(homedir(), '.Xauthority'))
  } catch {
    return Buffer.alloc(0)
  }
  const cookies: Array<{ isOurs: boolean; cookie: Buffer }> = []
  // Each entry is two bytes that are skipped, then four fields, each behind its own big-endian
  // length. The callback moves `at` on, so the fields must be taken in this order.
  for (let at = 0; at + 2 < data.length; ) {
    at += 2
    const [address, display, name, cookie] = Array.from({ length: 4 }, () => {
      const length = data.readUInt16BE(at)
      at += 2 + length
      return data.subarray(at - length, at)
    }) as [Buffer, Buffer, Buffer, Buffer]
    // An entry without a display number holds for every display.
    const fits = display.length === 0 || display.toString() === String(number)
    if (fits && name.toString() === COOKIE) cookies.push({ isOurs: address.toString() === hostname(), cookie })
  }
  return (cookies.find(({ isOurs }) => isOurs) ?? cookies[0])?.cookie ?? Buffer.alloc(0)
}

/**
 * Answers are not matched to requests by number, so calls on one server must follow one another:
 * two at once could take each other's bytes.
 */
export class XServer {
  private root = 0

  private constructor(private readonly socket: Socket) {}

  /** Connects for as long as `use` takes. */
  static async visit<Answer>(display: string, use: (server: XServer) => Promise<Answer>): Promise<Answer> {
    const { host, number } = parseDisplay(display)
    const socket = createConnection(host ? { host, port: 6000 + number } : { path: `/tmp/.X11-unix/X${number}` })
    // Counts silence on the socket, not the whole visit. Destroying it with an error also wakes a
    // `read` that is waiting.
    socket.setTimeout(PATIENCE, () => socket.destroy(new Error('The X server does not answer.')))
    socket.on('end', () => socket.destroy(new Error('The X server has hung up.')))
    // Whoever reads next is told.
    socket.on('error', () => undefined)
    try {
      await once(socket, 'connect')
      const server = new XServer(socket)
      await server.greet(readCookie(number))
      // Without `await` the socket would be destroyed before `use` is through.
      return await use(server)
    } finally {
      socket.destroy()
    }
  }

  /**
   * Gives exactly `length` bytes once that many have arrived. Zero is answered at once, as the
   * stream would give null for it and the loop would wait for nothing.
   */
  private async read(length: number): Promise<Buffer> {
    if (length === 0) return Buffer.alloc(0)
    for (;;) {
      const data: Buffer | null = this.socket.read(length)
      if (data) return data
      if (this.socket.destroyed) throw this.socket.errored ?? new Error('The connection to the X server has ended.')
      await once(this.socket, 'readable')
    }
  }

  private async greet(cookie: Buffer): Promise<void> {
    const name = Buffer.from(cookie.length > 0 ? COOKIE : '')
    const head = Buffer.alloc(12)
    head.write('l')
    // Version 11.0, then both lengths without their padding, at bytes 2, 4, 6 and 8.
    for (const [at, value] of [11, 0, name.length, cookie.length].entries()) head.writeUInt16LE(value, 2 + 2 * at)
    this.socket.write(Buffer.concat([head, padded(name), padded(cookie)]))
    const answer = await this.read(8)
    const rest = await this.read(4 * answer.readUInt16LE(6))
    if (answer[0] !== 1) throw new Error(`The X server refuses us: ${rest.toString()}`)
    const [vendorLength, formats] = [rest.readUInt16LE(16), rest.readUInt8(21)]
    // Root window of the first screen, behind the padded vendor name and 8 bytes for each format:
    // a vendor of 18 bytes and 7 formats put it at 32 + 20 + 56 = 108.
    this.root = rest.readUInt32LE(32 + (vendorLength + (-vendorLength & 3)) + 8 * formats)
  }

  private send(code: number, option: number, body: Buffer): void {
    const head = Buffer.from([code, option, 0, 0])
    // The length counts the head too: a body of 8 bytes makes 3 units.
    head.writeUInt16LE(1 + padded(body).length / 4, 2)
    this.socket.write(Buffer.concat([head, padded(body)]))
  }

  private async ask(code: number, body: Buffer): Promise<Buffer> {
    this.send(code, 0, body)
    for (;;) {
      const answer = await this.read(32)
      // A window has gone, or there is none of that number.
      if (answer[0] === 0) throw new Error(`The X server refuses request ${code}: error ${answer[1]}.`)
      // Whatever is neither error nor reply is an event; its 32 bytes are dropped and the wait
      // goes on. A reply's remainder must be read here, or the next `read` would start in the
      // middle of it.
      if (answer[0] === 1) return Buffer.concat([answer, await this.read(4 * answer.readUInt32LE(4))])
    }
  }

  private async atom(name: string): Promise<number> {
    const length = Buffer.alloc(4)
    length.writeUInt16LE(name.length)
    return (await this.ask(INTERN_ATOM, Buffer.concat([length, Buffer.from(name)]))).readUInt32LE(8)
  }

  private async property(window: number, name: string): Promise<Buffer> {
    const answer = await this.ask(GET_PROPERTY, words(window, await this.atom(name), 0, 0, 0xffff))
    // Byte 1 holds the bits per item: 3 items of 32 bits are 12 bytes. A property that is not set
    // has 0 there and gives an empty buffer.
    return answer.subarray(32, 32 + (answer.readUInt32LE(16) * (answer[1] ?? 0)) / 8)
  }

  private async numbers(window: number, name: string): Promise<number[]> {
    const data = await this.property(window, name)
    return Array.from({ length: data.length / 4 }, (_, at) => data.readUInt32LE(4 * at))
  }

  /** Those that the window manager looks after. */
  windows = (): Promise<number[]> => this.numbers(this.root, '_NET_CLIENT_LIST')

  async title(window: number): Promise<string> {
    return (await this.property(window, '_NET_WM_NAME')).toString()
  }

  async bounds(window: number): Promise<{ x: number; y: number; width: number; height: number }> {
    const size = await this.ask(GET_GEOMETRY, words(window))
    // A window's own x and y are relative to its parent, which may be a frame, so its corner is
    // translated to the root. The result is signed, since a window can reach past the left or top
    // edge.
    const place = await this.ask(TRANSLATE_COORDINATES, words(window, this.root, 0))
    const [x, y] = [place.readInt16LE(12), place.readInt16LE(14)]
    return { x, y, width: size.readUInt16LE(16), height: size.readUInt16LE(18) }
  }

  /** Answers whether the window manager knows the state. */
  async setState(window: number, name: string, on: boolean): Promise<boolean> {
    const state = await this.atom(name)
    if (!(await this.numbers(this.root, '_NET_SUPPORTED')).includes(state)) return false
    // An event has to be 32 bytes: 4 here and 7 words. The 1 or 0 after the atom adds or removes
    // the state.
    const event = Buffer.concat([
      Buffer.from([CLIENT_MESSAGE, 32, 0, 0]),
      words(window, await this.atom('_NET_WM_STATE'), on ? 1 : 0, state, 0, 1, 0),
    ])
    this.send(SEND_EVENT, 0, Buffer.concat([words(this.root, TO_WINDOW_MANAGER), event]))
    // Its answer comes after that has been taken.
    await this.atom(name)
    // Means that the request was delivered, not that the window has changed yet.
    return true
  }
}
