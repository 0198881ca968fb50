/** The bounds of what an agent may change, and of what a person is shown of it. */
export const AGENT_CHANGE_POLICY_LIMITS = Object.freeze({
  rules: 32,
  /** Of one list of one rule. */
  patterns: 256,
});

/** Files of a change that the editor shows as a workspace edit. */
export const IDE_PREPARED_EDIT_FILES = 64;

/** UTF-8 bytes of its JSON text. It crosses to the window as one answer, beside other parts of a task. */
export const IDE_PREPARED_EDIT_BYTES = 4 * 1024 * 1024;
