/** Escape sequences with which programs colour a terminal, and set its title or links. */
// eslint-disable-next-line no-control-regex
const ESCAPES = /\x1b(?:\[[0-?]*[ -/]*[@-~]|\][^\x07\x1b]*(?:\x07|\x1b\\)?|[@-Z\\-_])/g;
/** Control characters but tab and line break, and those that turn the direction of what follows. */
const CONTROLS = /[\0-\x08\x0b-\x1f\x7f-\x9f\u202a-\u202e\u2066-\u2069]/g;

/** Whether there is anything in a text that `cleanLogText` would change, or a line break. */
const NOTABLE = /[\0-\x08\n-\x1f\x7f-\x9f\u202a-\u202e\u2066-\u2069]/;

/** What a program wrote, as plain text that can't pretend to be something else on screen. */
export function cleanLogText(text: string): string {
  if (!NOTABLE.test(text)) return text;
  const lines = text.replaceAll('\r\n', '\n').replaceAll('\r', '\n');
  return lines.replace(ESCAPES, '').replace(CONTROLS, '');
}
