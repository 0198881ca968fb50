/** The plugins' workers, the requirement host and the window's own readers, with room to spare. */
export const MAX_LISTENERS = 256;
