/** What every dialog page has: its data and its way to the host. */

interface DialogLink {
  send(value: unknown): void;
  onMessage?: (value: never) => void;
}
declare const shellDialog: DialogLink;

export const host: DialogLink = shellDialog;

/** The data that the host wrote into the document. */
export function readData<Data>(): Data {
  return JSON.parse(document.getElementById('data')?.textContent ?? '') as Data;
}
