/** The version of the event's record. */
export const DIAGNOSTIC_EVENT_VERSION = 1;
export const DIAGNOSTIC_MAX_KIND_LENGTH = 64;
export const DIAGNOSTIC_MAX_CODE_LENGTH = 128;
export const DIAGNOSTIC_MAX_OWNER_LENGTH = 200;
export const DIAGNOSTIC_MAX_OPERATION_LENGTH = 200;
export const DIAGNOSTIC_MAX_CORRELATION_LENGTH = 128;
/** A message is a sentence or two; what belongs to it stands in the details. */
export const DIAGNOSTIC_MAX_MESSAGE_LENGTH = 2_048;
