import { MAX_PORTABLE_COMPONENT_BYTES, MAX_PORTABLE_COMPONENTS, MAX_PORTABLE_PATH_BYTES } from './limits.ts';

const encoder = new TextEncoder();
/** A UTF-16 unit takes at most so many bytes. */
const MAX_BYTES_PER_UNIT = 3;
const reservedCharacter = /[<>:"\\|?*]/;
const reservedDevice = /^(con|prn|aux|nul|com[0-9¹²³]|lpt[0-9¹²³]|conin\$|conout\$)(\.|$)/i;

/**
 * Names the first reason why a relative path could not be created under some root on every system,
 * or answers null when it can. Separators are "/".
 */
export function portablePathIssue(value: unknown): string | null {
  if (typeof value !== 'string' || value === '') return 'the path is empty';
  if (isLonger(value, MAX_PORTABLE_PATH_BYTES)) return 'the path is too long';
  if (hasControlCharacter(value)) return 'the path carries a control character';
  if (value.normalize('NFC') !== value) return 'the path is not in NFC';
  if (value.startsWith('/')) return 'the path is absolute';
  const components = value.split('/');
  if (components.length > MAX_PORTABLE_COMPONENTS) return 'the path has too many components';
  for (const component of components) {
    const issue = componentIssue(component);
    if (issue !== null) return issue;
  }
  return null;
}

/** Every file of a large package is asked about many times, and as good as none needs its bytes counted. */
function isLonger(text: string, maxBytes: number): boolean {
  return text.length * MAX_BYTES_PER_UNIT > maxBytes && encoder.encode(text).length > maxBytes;
}

function componentIssue(component: string): string | null {
  if (component === '' || component === '.' || component === '..') {
    return 'the path has an empty, dot or dot-dot component';
  }
  if (isLonger(component, MAX_PORTABLE_COMPONENT_BYTES)) return 'a component is too long';
  if (reservedCharacter.test(component)) return 'a component carries a reserved character';
  if (/[. ]$/.test(component)) return 'a component ends with a dot or a space';
  if (isReservedDeviceName(component)) return 'a component is a reserved device name';
  if (component.toLowerCase() === '.git') return 'a component names Git administrative metadata';
  return null;
}

/** Whether Windows takes a file's name for a device. */
export function isReservedDeviceName(name: string): boolean {
  return reservedDevice.test(name);
}

function hasControlCharacter(value: string): boolean {
  for (let index = 0; index < value.length; index += 1) {
    const unit = value.charCodeAt(index);
    if (unit < 0x20 || (unit >= 0x7f && unit <= 0x9f)) return true;
  }
  return false;
}
