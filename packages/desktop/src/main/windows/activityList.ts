/** Window ids from the oldest to the newest activation. */
export class WindowActivityList {
  private readonly _buf: number[] = []

  getNewest(): number | null {
    return this._buf.at(-1) ?? null
  }

  getSecondNewest(): number | null {
    return this._buf.at(-2) ?? null
  }

  setNewest(id: number | null | undefined): void {
    // With 1, 2, 3 stored, `setNewest(1)` leaves 2, 3, 1.
    if (id === null || id === undefined || id === this.getNewest()) return
    this.delete(id)
    this._buf.push(id)
  }

  delete(id: number): void {
    const at = this._buf.indexOf(id)
    // An unknown id gives -1, which `splice` would take for the last entry.
    if (at >= 0) this._buf.splice(at, 1)
  }
}
