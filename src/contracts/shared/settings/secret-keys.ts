/** Room for a plugin's id, its namespace and the marks of a move between packages. */
export const MAX_SECRET_KEY_LENGTH = 512;

const CONTROL_CHARACTER = /[\u0000-\u001f\u007f]/;

export function isSecretKey(key: unknown): key is string {
  return typeof key === 'string' && key !== '' && key.length <= MAX_SECRET_KEY_LENGTH && !CONTROL_CHARACTER.test(key);
}
