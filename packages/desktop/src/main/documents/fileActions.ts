import type { Win } from 'runtime'

export function registerFileActions(): void {}
export async function openFile(_win: Win | null | undefined): Promise<void> {}
export async function openFolder(_win: Win | null | undefined): Promise<void> {}
export function openFileOrFolder(_win: Win | null | undefined, _path: string): void {}
export async function importFile(_win: Win | null | undefined): Promise<void> {}
export async function openPandocFile(_windowId: number, _path: string): Promise<void> {}
export function newEditorWindow(): void {}
