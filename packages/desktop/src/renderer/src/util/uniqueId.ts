let next = 0

/** Unique within the page; never given twice. */
export const getUniqueId = (): string => `ov-${next++}`
