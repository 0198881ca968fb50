/** Draws an API in steps, so that the window stays free however large it is. Every text of it stays text. */
import type { MessageKey } from '#contracts/shared/i18n/catalogue.ts';
import { t } from '#contracts/shared/i18n/translation.ts';
import type { Steps } from '#core/shared/lifecycle/steps.ts';
import { element, type ElementChild } from '../../../ui/kit/element.ts';
import type { ApiMethod, ApiModel, ApiOperation, ApiSchema } from './api-types.ts';
import { API_BLOCKS_PER_RUN } from './limits.ts';

/** Places an element that is still to be filled. */
type Mount = (made: HTMLElement) => void;
/**
 * The bodies drawn here call `mount` with their root before its rows are made, so a caller can
 * place the element at once and let it grow in the page. Nothing is made until the steps are run.
 */
export type BodySteps = (mount: Mount) => Steps;
/** Takes a collapsed block, whose body is made only when somebody opens it. */
export type Lazy = (block: HTMLDetailsElement, body: BodySteps) => void;

/**
 * A method without an entry, such as `head`, gets an undefined `data-tone`.
 */
const METHOD_TONES: Readonly<Partial<Record<ApiMethod, string>>> = {
  get: 'info',
  post: 'success',
  put: 'warning',
  patch: 'warning',
  delete: 'error',
};
/**
 * Keyed by the first character of a status: 404 is looked up as 4 and gives `error`, while
 * `default` is looked up as d and gives undefined.
 */
const STATUS_TONES: Readonly<Record<string, string>> = { 2: 'success', 3: 'warning', 4: 'error', 5: 'error' };

const code = (content: string, tone?: string): HTMLElement => element('code', { 'data-tone': tone }, content);
/**
 * Empty text gives false instead of an element, and `badge` and `prose` do the same.
 */
const note = (content: string): ElementChild => content !== '' && element('span', { class: 'api-note' }, content);
const badge = (content: string): ElementChild => content !== '' && element('span', { class: 'api-badge' }, content);
const prose = (content: string): ElementChild => content !== '' && element('p', { class: 'api-text' }, content);

/**
 * Mounts the empty root first and fills it afterwards, so a caller with a `mount` sees the drawing
 * grow. Without one, the finished root comes as the return value of the steps. Without `lazy`, all
 * bodies are drawn within the same steps.
 */
export function* renderApiSpecSteps(model: ApiModel, lazy?: Lazy, mount?: Mount): Steps<HTMLElement> {
  const root = element('article', { class: 'api-spec' });
  mount?.(root);
  const { title, version, dialect, operationCount, description } = model;
  const header = element(
    'header',
    {},
    element('h1', {}, title, badge(version)),
    element('p', { class: 'api-note' }, `${dialect} · ${t('preview.apiOperations', { count: operationCount })}`),
    prose(description),
  );
  for (const server of model.servers) {
    header.append(element('p', { class: 'api-server' }, code(server)));
    yield;
  }
  // Joined to the root only when all servers are in it, so the header appears whole and above the
  // groups.
  root.append(header);
  if (operationCount === 0) root.append(element('p', { class: 'api-note' }, t('preview.apiNoOperations')));
  for (const { tag, operations } of model.groups) {
    // The heading is translated, but the block gets the raw tag, which is empty for untagged
    // operations. Its key thus stays the same when the language changes, and open blocks are found
    // again.
    yield* renderSection(root, tag || t('preview.apiUntagged'), operations, (each) => renderOperation(each, lazy, tag));
  }
  if (model.schemas.length > 0) {
    yield* renderSection(root, t('preview.apiSchemas'), model.schemas, (each) => renderSchema(each, lazy));
  }
  return root;
}

function* renderSection<Item>(
  root: HTMLElement,
  heading: string,
  items: readonly Item[],
  render: (item: Item) => Steps<HTMLElement>,
): Steps {
  const section = root.appendChild(element('section', {}, element('h2', {}, heading)));
  // With 50 blocks to a run, 120 items make runs of 50, 50 and 20, and `--blocks` carries the real
  // count of each.
  for (let start = 0; start < items.length; start += API_BLOCKS_PER_RUN) {
    const inRun = items.slice(start, start + API_BLOCKS_PER_RUN);
    const run = section.appendChild(element('div', { class: 'api-run', '--blocks': inRun.length }));
    for (const item of inRun) {
      // The block joins the run once its own steps are done. With `lazy` it has no pause of its
      // own, so the `yield` below makes each collapsed block one step.
      run.append(yield* render(item));
      yield;
    }
  }
}

/** `key` names the block from one drawing to the next. */
function* renderBlock(key: string, head: readonly ElementChild[], body: BodySteps, lazy?: Lazy): Steps<HTMLElement> {
  const block = element('details', { class: 'api-block', 'data-key': key }, element('summary', {}, ...head));
  // With `lazy` the body is not begun here: the receiver calls `body` when it wants it, as
  // `ApiSpecPresentation` does on the first toggle.
  if (lazy) lazy(block, body);
  else yield* body((made) => block.append(made));
  return block;
}

export function renderOperation(operation: ApiOperation, lazy?: Lazy, tag = ''): Steps<HTMLElement> {
  const { method, path, summary, deprecated } = operation;
  const head = [
    element('span', { class: 'api-method', 'data-tone': METHOD_TONES[method] }, method.toUpperCase()),
    code(path),
    note(summary),
    deprecated && badge(t('preview.apiDeprecated')),
  ];
  // One operation can be drawn under several tags, so the tag is part of the key: `get /a pets`
  // and `get /a store` open independently.
  return renderBlock(`${method} ${path} ${tag}`, head, (mount) => renderOperationBody(operation, mount), lazy);
}

function renderSchema({ name, type, properties }: ApiSchema, lazy?: Lazy): Steps<HTMLElement> {
  function* body(mount: Mount): Steps {
    const made = element('div', { class: 'api-body' });
    mount(made);
    yield* appendList(made, properties);
  }
  return renderBlock(`schema ${name}`, [code(name), note(type)], body, lazy);
}

export function* renderOperationBody(operation: ApiOperation, mount: Mount): Steps {
  const { description, bodyTypes, bodyRequired } = operation;
  const body = element('div', { class: 'api-body' }, prose(description));
  const append: Mount = (made) => body.append(made);
  mount(body);
  if (bodyTypes.length > 0) {
    const heading = bodyRequired ? `${t('preview.apiBody')} · ${t('preview.apiRequired')}` : t('preview.apiBody');
    yield* appendList(body.appendChild(element('div', {}, element('h3', {}, heading))), bodyTypes);
  }
  yield* renderParameters(operation, append);
  yield* renderResponses(operation, append);
}

export function* renderParameters({ parameters }: ApiOperation, mount: Mount): Steps {
  // Leaves before the table is mounted, so that no heading stands over an empty table.
  if (parameters.length === 0) return;
  const addRow = mountTable('preview.apiParameters', mount);
  for (const { name, required, location, type, description } of parameters) {
    const marker = required && element('span', { class: 'api-required' }, t('preview.apiRequired'));
    addRow([code(name), marker], [note(location)], [note(type)], [description]);
    yield;
  }
}

export function* renderResponses({ responses }: ApiOperation, mount: Mount): Steps {
  if (responses.length === 0) return;
  const addRow = mountTable('preview.apiResponses', mount);
  for (const { status, description, types } of responses) {
    // The third cell starts empty and gets its types one step at a time. It must stay the last
    // cell, because `lastElementChild` finds it by its place.
    const row = addRow([code(status, STATUS_TONES[status.charAt(0)])], [description], []);
    yield* appendList(row.lastElementChild!, types);
    yield;
  }
}

/**
 * Mounts the heading and an empty table at once, and returns the function that adds a row in a
 * later step. Each argument of that function is one cell, given as its list of children.
 */
function mountTable(heading: MessageKey, mount: Mount): (...cells: (readonly ElementChild[])[]) => HTMLElement {
  const rows = element('tbody');
  mount(element('div', {}, element('h3', {}, t(heading)), element('table', { 'aria-label': t(heading) }, rows)));
  return (...cells) => rows.appendChild(element('tr', {}, ...cells.map((cell) => element('td', {}, ...cell))));
}

/**
 * The comma goes in together with the item after it, so a list that is paused halfway never ends
 * in a loose comma.
 */
function* appendList(parent: Element, items: readonly string[]): Steps {
  for (const [index, item] of items.entries()) {
    parent.append(index === 0 ? '' : ', ', code(item));
    yield;
  }
}
