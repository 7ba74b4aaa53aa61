/** Long work gives way here to whoever goes on writing meanwhile. */
export const nextTask = (): Promise<void> => new Promise((done) => setTimeout(done))
