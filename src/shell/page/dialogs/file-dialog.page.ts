/*
 * Runs the dialog for opening a file, choosing a folder or naming a file to save. The host owns
 * the folders: the page sends it requests, each with the folder shown where that matters, and gets
 * back a listing, a fault or a question about replacing. The latest listing is the shared state
 * from which the path field, the marked place and the entries are drawn. Filtering by type or
 * hidden files happens here, without asking the host.
 */
import './dialog.css';
import { ArrowUp, Folder, FolderPlus, HardDrive, House } from 'lucide-static';
import type {
  FileDialogAnswer,
  FileDialogData,
  FileDialogRequest,
  FolderListing,
  Place,
} from '../../services/dialogs/dialog-data.ts';
import { make, makeIcon } from '../elements.ts';
import { host, readData } from './dialog-page.ts';
import { EntryList } from './entry-list.ts';

const { mode, places, filters, defaultName, texts, listing: start } = readData<FileDialogData>();
/**
 * Changes only when the host sends a listing, so a typed path never counts as the current folder
 * before the host has shown it.
 */
let listing: FolderListing = start;

/**
 * Clears the note first, so that an old fault doesn't stand beside the outcome of the new request.
 */
const request = (value: FileDialogRequest): void => {
  tell('');
  host.send(value);
};
/**
 * The text can be an entry's name, '..', a place's path or whatever was typed; the host gets the
 * shown folder along with it.
 */
const visit = (text: string): void => request({ type: 'visit', folder: listing.folder, text });

const path = make('input', { className: 'v-input', ariaLabel: texts.path, spellcheck: false });
const name = make('input', { className: 'v-input', ariaLabel: texts.name, spellcheck: false, value: defaultName });
const type = make(
  'select',
  { className: 'v-select', ariaLabel: texts.fileType, onchange: showEntries, hidden: filters.length < 2 },
  ...filters.map((filter, index) => make('option', { value: String(index) }, filter.name)),
);
const showsHidden = make('input', { type: 'checkbox', onchange: showEntries });
const note = make('p', { className: 'dialog-note', role: 'status' });
const entries = new EntryList(texts.name, texts.empty, {
  selected(entry) {
    // Picking a file offers its name for saving over it. Passing over a folder leaves the typed
    // name alone.
    if (mode === 'save' && !entry.isFolder) name.value = entry.name;
  },
  activated(entry) {
    if (entry.isFolder) visit(entry.name);
    else accept();
  },
});

function tell(text: string, isFault = false): void {
  note.textContent = text;
  note.classList.toggle('dialog-fault', isFault);
}

function accept(): void {
  // The path field normally repeats the shown folder, and then counts as nothing typed.
  const typed = path.value === listing.folder ? '' : path.value;
  // Nothing is saved into a folder that the dialog does not show.
  if (mode === 'save' && typed) return visit(typed);
  // When opening, a path typed by hand wins over the selected entry. When saving, only the name
  // field counts, and an empty one sends nothing.
  const text = mode === 'save' ? name.value : typed || (entries.selected?.name ?? '');
  const { folder } = listing;
  // Without a choice there is nothing to open, but a folder dialog may mean the folder it shows.
  if (text || mode === 'folder') request({ type: 'accept', folder, text, filter: type.selectedIndex });
}

function showListing(next: FolderListing): void {
  listing = next;
  // Puts the field back in step with the folder, which accept relies on to tell whether something
  // was typed.
  path.value = next.folder;
  tell(next.note);
  for (const place of document.querySelectorAll<HTMLElement>('[data-place]'))
    place.ariaCurrent = String(place.dataset['place'] === next.folder);
  showEntries();
}

/**
 * Also runs when the type or the checkbox changes. The list is then filled anew and loses its
 * selection.
 */
function showEntries(): void {
  // Without filters the selected index is -1, and every file is wanted.
  const extensions = filters[type.selectedIndex]?.extensions ?? ['*'];
  // The dot is part of the comparison, and case is not: 'ts' matches 'a.TS' but not 'charts'.
  const isWanted = (file: string): boolean =>
    extensions.includes('*') || extensions.some((one) => file.toLowerCase().endsWith(`.${one.toLowerCase()}`));
  // Folders pass whatever the type filter says, so that the person can walk through them. Choosing
  // a folder shows no files at all.
  entries.show(
    listing.entries.filter(
      (entry) =>
        (showsHidden.checked || !entry.isHidden) && (entry.isFolder || (mode !== 'folder' && isWanted(entry.name))),
    ),
  );
}

const placeIcons: Readonly<Record<Place['kind'], string>> = { home: House, folder: Folder, drive: HardDrive };

function makePlace({ kind, label, path: target }: Place): HTMLElement {
  const properties = { className: 'v-tree-item', type: 'button', title: target, onclick: () => visit(target) } as const;
  const place = make('button', properties, makeIcon(placeIcons[kind]), make('span', {}, label));
  // Compared with the folder of each listing to mark the current place.
  place.dataset['place'] = target;
  return place;
}

/** Takes the place of the buttons until the person has answered. */
function ask(label: string, field: HTMLInputElement | null, agree: () => void): void {
  const leave = (): void => {
    question.replaceWith(buttons);
    tell('');
    entries.element.focus();
  };
  const question = make(
    'form',
    {
      className: 'dialog-buttons',
      // Submitting would otherwise load the page anew. The buttons return before the request goes
      // out, so they are in place if the answer brings another question.
      onsubmit(event: SubmitEvent) {
        event.preventDefault();
        leave();
        agree();
      },
    },
    ...(field ? [field] : []),
    make('button', { className: 'v-btn v-primary', type: 'submit' }, label),
    make('button', { className: 'v-btn', type: 'button', onclick: leave }, texts.cancel),
  );
  // Escape takes back only the question. If the event reached the window, its handler would cancel
  // the whole dialog.
  question.addEventListener('keydown', (event) => {
    if (event.key !== 'Escape') return;
    event.stopPropagation();
    leave();
  });
  buttons.replaceWith(question);
  // With no field to fill in, the agreeing button gets the focus, as the first one in the form.
  (field ?? question.querySelector('button'))?.focus();
}

function askForFolder(): void {
  const field = make('input', { className: 'v-input', placeholder: texts.newFolderName, spellcheck: false });
  // The folder is read when the form is submitted, so the new one goes into the folder shown at
  // that moment.
  ask(texts.create, field, () => request({ type: 'make-folder', folder: listing.folder, text: field.value }));
}

const cancel = (): void => request({ type: 'cancel' });
const buttons = make(
  'div',
  { className: 'dialog-buttons' },
  make('button', { className: 'v-btn v-primary', type: 'button', onclick: accept }, texts.accept),
  make('button', { className: 'v-btn', type: 'button', onclick: cancel }, texts.cancel),
);
const iconButton = (label: string, icon: string, onclick: () => void): HTMLElement =>
  make(
    'button',
    { className: 'v-btn v-icon', type: 'button', title: label, ariaLabel: label, onclick },
    makeIcon(icon),
  );

document.body.className = 'dialog-files';
// The button for a new folder is left out when opening a file, and the name field appears only
// when saving.
document.body.append(
  make(
    'div',
    { className: 'dialog-path' },
    iconButton(texts.up, ArrowUp, () => visit('..')),
    path,
    ...(mode === 'file' ? [] : [iconButton(texts.newFolder, FolderPlus, askForFolder)]),
  ),
  make('nav', { className: 'dialog-places', ariaLabel: texts.places }, ...places.map(makePlace)),
  make(
    'div',
    { className: 'dialog-listing' },
    make(
      'div',
      { className: 'dialog-heads', ariaHidden: 'true' },
      make('span', {}, texts.name),
      make('span', { className: 'dialog-size' }, texts.size),
      make('span', {}, texts.modified),
    ),
    entries.element,
  ),
  make(
    'div',
    { className: 'dialog-foot' },
    ...(mode === 'save' ? [make('label', {}, make('span', {}, texts.name), name)] : []),
    note,
    make(
      'div',
      { className: 'dialog-options' },
      type,
      make('label', { className: 'v-check' }, showsHidden, texts.hidden),
    ),
    buttons,
  ),
);

path.addEventListener('keydown', (event) => {
  if (event.key === 'Enter') visit(path.value);
});
name.addEventListener('keydown', (event) => {
  if (event.key === 'Enter') accept();
});
addEventListener('keydown', (event) => {
  const isCommand = event.ctrlKey || event.metaKey;
  // Backspace must still delete letters in a text field, but on a checkbox or in the list it goes
  // up a folder.
  const isTyping = event.target instanceof HTMLInputElement && event.target.type !== 'checkbox';
  // Letters are compared by their physical key, so the shortcuts also work in a layout without
  // Latin letters.
  if (event.key === 'Escape') cancel();
  else if (isCommand && event.key === 'Enter') accept();
  else if (isCommand && event.code === 'KeyL') path.select();
  else if (isCommand && event.code === 'KeyH') showsHidden.click();
  else if ((event.altKey && event.key === 'ArrowUp') || (event.key === 'Backspace' && !isTyping)) visit('..');
  else return;
  // Keeps the browser from acting on the same keys; keys not handled here have already returned.
  event.preventDefault();
});

host.onMessage = (answer: FileDialogAnswer) => {
  if (answer.type === 'listing') showListing(answer.listing);
  else if (answer.type === 'fault') tell(answer.text, true);
  else {
    // The path comes from the host's question and goes back unchanged, whatever the name field
    // holds by then. The note is set after the form appears and is cleared when it goes.
    ask(texts.replace, null, () => request({ type: 'replace', path: answer.path }));
    tell(answer.text);
  }
};

/** The ending stays when the person types another name, and goes as soon as they type one of their own. */
function suggestName(): void {
  // For 'report.txt' the ending is '.txt' and the first 6 letters are selected. A dot at the very
  // start begins no ending, so '.env' is selected whole.
  const dot = defaultName.lastIndexOf('.');
  const ending = dot > 0 ? defaultName.slice(dot) : '';
  name.focus();
  name.setSelectionRange(0, defaultName.length - ending.length);
  name.addEventListener('input', (event) => {
    const caret = name.selectionStart ?? 0;
    // Typing 'notes' over the selection gives 'notes.txt'. A dot then makes 'notes..txt' with the
    // caret at 6, and since exactly '.txt' follows, it is cut to 'notes.'. Deleting carries no
    // data and leaves the ending alone.
    const hasOwnEnding = (event as InputEvent).data?.includes('.') === true;
    if (hasOwnEnding && name.value.slice(caret) === ending) name.value = name.value.slice(0, caret);
  });
}

// Runs after the body is filled, because it looks for the place buttons in the document.
showListing(start);
if (mode === 'save') suggestName();
else entries.element.focus();
