import { showContextMenu } from '../ui/menus/context-menu.ts';
import { clipboardEntries, type TextMenuPorts } from './text-menu.ts';

/** Gives every text field of the window its menu: the browser's own is off. Answers how to stop. */
export function installFieldMenu(ports: TextMenuPorts): () => void {
  const listeners = new AbortController();
  document.addEventListener(
    'contextmenu',
    (event) => {
      const { clientX, clientY, target } = event;
      // A terminal listens through a field of its own.
      if (!(target instanceof Element) || !target.matches(TEXT_FIELDS) || target.closest('.xterm')) return;
      event.preventDefault();
      const field = target as HTMLInputElement | HTMLTextAreaElement;
      field.focus();
      showContextMenu(clientX, clientY, fieldEntries(ports, field));
    },
    { signal: listeners.signal },
  );
  return () => listeners.abort();
}

const TEXT_FIELDS = 'textarea, input:is(:not([type]), [type=text], [type=search], [type=password], [type=url])';

function fieldEntries({ host, runBackground }: TextMenuPorts, field: HTMLInputElement | HTMLTextAreaElement) {
  const selected = field.value.slice(field.selectionStart ?? 0, field.selectionEnd ?? 0);
  const canCopy = selected !== '' && field.type !== 'password';
  const canChange = !field.readOnly && !field.disabled;
  // These commands are steps of the field's own history, and tell its owner of the change.
  const edit = (command: 'delete' | 'insertText', text?: string): void => {
    field.focus();
    document.execCommand(command, false, text);
  };
  const copy = (): Promise<unknown> => host.writeClipboard(selected);
  return clipboardEntries(host.platform, {
    cut: canCopy && canChange && (() => runBackground('cut', () => copy().then(() => edit('delete')))),
    copy: canCopy && (() => runBackground('copy', copy)),
    paste:
      canChange && (() => runBackground('paste', () => host.readClipboard().then((text) => edit('insertText', text)))),
    selectAll: () => field.select(),
  });
}
