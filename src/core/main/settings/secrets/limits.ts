/** Certificates and key files fit; whole documents belong elsewhere. */
export const MAX_SECRET_VALUE_LENGTH = 65_536;
export const MAX_SECRET_ENTRIES = 4096;
/** The file is read whole at every access. */
export const MAX_SECRETS_FILE_BYTES = 64 * 1024 * 1024;
