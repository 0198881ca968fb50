/** The id of a declared tool, and of one of its operations. */
export const NATIVE_LOCAL_ID_RE = /^[a-z][A-Za-z0-9._-]{0,63}$/;

/** The id of a slot that an entity, a secret or a resource is bound to. */
export const NATIVE_SLOT_RE = /^[a-z][A-Za-z0-9]{0,63}$/;

export const MAX_NATIVE_BINDINGS = 4;
export const MAX_NATIVE_PARAMETERS = 32;
