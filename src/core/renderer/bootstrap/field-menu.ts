import { isInMenu, showContextMenu } from '../ui/menus/context-menu.ts';
import { clipboardEntries, type TextMenuPorts } from './text-menu.ts';

/** Gives every text field of the window its menu: the browser's own is off. Answers how to stop. */
export function installFieldMenu(ports: TextMenuPorts): () => void {
  const listeners = new AbortController();
  const { signal } = listeners;
  document.addEventListener(
    'contextmenu',
    (event) => {
      const { clientX, clientY, target } = event;
      if (!isTextField(target)) return;
      event.preventDefault();
      target.focus();
      showContextMenu(clientX, clientY, fieldEntries(ports, target));
    },
    { signal },
  );
  // A name half typed is taken as soon as its field is left, and the way to the menu is no leaving.
  document.addEventListener(
    'blur',
    (event) => {
      if (isTextField(event.target) && isInMenu(event.relatedTarget)) event.stopPropagation();
    },
    { capture: true, signal },
  );
  return () => listeners.abort();
}

const TEXT_FIELDS = 'textarea, input:is(:not([type]), [type=text], [type=search], [type=password], [type=url])';

type TextField = HTMLInputElement | HTMLTextAreaElement;

function isTextField(target: EventTarget | null): target is TextField {
  // A terminal listens through a field of its own.
  return target instanceof Element && target.matches(TEXT_FIELDS) && !target.closest('.xterm');
}

function fieldEntries({ host, runBackground }: TextMenuPorts, field: TextField) {
  const selected = field.value.slice(field.selectionStart ?? 0, field.selectionEnd ?? 0);
  const canCopy = selected !== '' && field.type !== 'password';
  const canChange = !field.readOnly && !field.disabled;
  // These commands are steps of the field's own history, and tell its owner of the change.
  const edit = (command: 'delete' | 'insertText', text?: string): void => {
    field.focus();
    document.execCommand(command, false, text);
  };
  const copy = (): Promise<unknown> => host.clipboardWriteText(selected);
  return clipboardEntries(host.platform, {
    cut: canCopy && canChange && (() => runBackground('cut', () => copy().then(() => edit('delete')))),
    copy: canCopy && (() => runBackground('copy', copy)),
    paste:
      canChange &&
      (() => runBackground('paste', () => host.clipboardReadText().then((text) => edit('insertText', text)))),
    selectAll: () => field.select(),
  });
}
