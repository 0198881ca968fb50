/** Shows other documents of the workspace where a document embeds them, within one budget for all of them. */
import { utf8Length } from '#contracts/shared/json/utf8.ts';
import {
  enterPluginMarkdownTransclusion,
  pluginMarkdownTransclusionBudget,
} from '#contracts/plugin-api/views/markdown/transclusion.ts';
import { element } from '../../../../ui/kit/element.ts';
import { hydratePreview } from '../plugin-documents.ts';
import { markdownWorkspacePort } from '../registries.ts';
import { renderMarkdown } from '../render/render-markdown.ts';
import { sanitizeToFragment } from '../safety/sanitize-markup.ts';
import { markdownTransclusionCandidates } from './document-paths.ts';
import { isOwnedBy } from './local-images.ts';
import type { MarkdownResourceGeneration } from './resource-generation.ts';
import { renderMarkdownTransforms } from './transforms.ts';

type Budget = ReturnType<typeof pluginMarkdownTransclusionBudget>;

/**
 * The name has 1 to 512 characters, with no square bracket or line break among them.
 */
const EMBED_RE = /!\[\[([^[\]\n]{1,512})\]\]/g;
/**
 * Places where an embed stays as text. Slots are listed because they are filled on their own, from
 * their data attributes.
 */
const SKIPPED = 'code, pre, a, math, svg, .katex, .md-plugin-fence, .md-transclusion-slot';

export interface TransclusionOptions {
  readonly resources: MarkdownResourceGeneration;
  readonly current: () => boolean;
  /** Whether anybody sees the drawing. */
  readonly visible?: boolean;
}

/**
 * One object for the whole tree of embeds, changed as it goes, so the limits and the caches hold
 * across all depths.
 */
interface Expansion extends TransclusionOptions {
  /** What the whole expansion has taken so far. Its chain is that of the document entered last. */
  budget: Budget;
  /**
   * Goes up only for documents that the budget admitted.
   */
  embedded: number;
  /** Each is read once, also one that is missing or refused a hundred times. */
  readonly texts: Map<string, string | null>;
  /** By their texts. Each takes a worker of its own. */
  readonly markups: Map<string, string>;
}

/**
 * A place in a text node; `from` and `to` count within its data, and only hold until the text
 * before them changes.
 */
interface Embed {
  readonly run: Text;
  readonly from: number;
  readonly to: number;
  readonly raw: string;
}

/** Answers how many documents were embedded. One that is refused stays as it was written. */
export async function expandMarkdownTransclusions(
  root: HTMLElement,
  documentPath: string,
  source: string,
  options: TransclusionOptions,
): Promise<number> {
  // A document without a path, a port or a root has nothing to resolve names against, and so
  // embeds nothing.
  const folder = documentPath === '' ? null : markdownWorkspacePort()?.rootOf(documentPath);
  // The document enters first, so that embedding it again anywhere below is seen as a cycle, and
  // its own bytes count too.
  const budget = folder && enter(pluginMarkdownTransclusionBudget(folder), documentPath, source);
  if (!budget) return 0;
  const expansion: Expansion = { ...options, budget, embedded: 0, texts: new Map(), markups: new Map() };
  await expandInto(root, documentPath, budget.chain, expansion);
  return expansion.embedded;
}

/**
 * Undefined for a refusal; the caller then keeps the budget it had.
 */
function enter(budget: Budget, path: string, text: string): Budget | undefined {
  const entered = enterPluginMarkdownTransclusion(budget, { key: path, resolvedPath: path, bytes: utf8Length(text) });
  return entered.admitted ? entered.budget : undefined;
}

/**
 * Goes depth first, one embed after another. `chain` has the documents from the outermost down to
 * this one and is passed along separately, since `expansion.budget` has the chain of whichever was
 * entered last.
 */
async function expandInto(
  root: HTMLElement,
  documentPath: string,
  chain: readonly string[],
  expansion: Expansion,
): Promise<void> {
  // `place` is called only after the document was read and admitted, so a refused embed leaves the
  // page untouched.
  async function embed(raw: string, place: (path: string) => HTMLElement, cut = (text: string) => text): Promise<void> {
    const [path] = markdownTransclusionCandidates(documentPath, raw);
    const { texts, budget: before, current } = expansion;
    // The count is checked before reading, so once it is used up no more files are read.
    if (path === undefined || !current() || before.visited.length >= before.limits.inclusions) return;
    // Asks `has` because null is an answer as well: a missing file is not looked for again.
    if (!texts.has(path))
      texts.set(
        path,
        (await markdownWorkspacePort()
          ?.read(path)
          .catch(() => null)) ?? null,
      );
    const whole = texts.get(path);
    // The drawing may have been replaced while the file was read.
    if (typeof whole !== 'string' || !current()) return;
    const text = cut(whole);
    // Takes the totals so far but this document's own chain. In `![[b]] ![[sub/d]]` the chain left
    // behind by `b` would otherwise make `sub/d` look as if it stood inside `b`.
    const budget = enter({ ...before, chain }, path, text);
    if (!budget) return;
    // Stored before going deeper, so that what the page embeds is counted on top of it.
    expansion.budget = budget;
    expansion.embedded += 1;
    const page = place(path);
    await renderTranscludedFragment(page, path, text, expansion);
    // Names in the page are looked up from `path`, its own place, and no longer from the outer
    // document.
    await expandInto(page, path, budget.chain, expansion);
  }

  // Collected before any embed is replaced; slots in an embedded page belong to that page's own
  // call.
  const slots = [...root.querySelectorAll<HTMLElement>('.md-transclusion-slot')].filter((slot) =>
    isOwnedBy(root, slot),
  );
  for (const found of embedsIn(root)) await embed(found.raw, (path) => replaceEmbed(found, path));
  for (const slot of slots) {
    const { transclusionTarget = '', transclusionFrom, transclusionTo } = slot.dataset;
    const fill = (path: string): HTMLElement => {
      const page = pageFor(path);
      // The slot's head stays if there is a body to fill; without a body the page takes the whole
      // slot.
      (slot.querySelector(':scope > .md-transclusion-body') ?? slot).replaceChildren(page);
      return page;
    };
    const [candidate] = markdownTransclusionCandidates(documentPath, transclusionTarget);
    // Bound before the embed is tried, so the head opens its document even when the budget refuses
    // to show it.
    if (candidate !== undefined) bindTranscludedHead(slot, candidate);
    // Cut before the budget is asked, so only the lines shown are counted.
    await embed(transclusionTarget, fill, (text) => sliceLines(text, transclusionFrom, transclusionTo));
  }
}

/** Those of one run of text stand last first, so that replacing one keeps the places of the others. */
export function embedsIn(root: HTMLElement): Embed[] {
  const embeds: Embed[][] = [];
  const walker = document.createTreeWalker(root, NodeFilter.SHOW_TEXT);
  for (let run; (run = walker.nextNode() as Text | null);) {
    // The plain search comes first, as it spares most text the walk up the tree.
    if (!run.data.includes('![[') || !isOwnedBy(root, run.parentElement)) continue;
    const skipped = run.parentElement?.closest(SKIPPED);
    // The page of a slot lies inside that slot.
    if (skipped && root.contains(skipped)) continue;
    // In "x ![[a]] ![[b]]" the embed at 9 is replaced before the one at 2, whose offsets then
    // still hold.
    const found = [...run.data.matchAll(EMBED_RE)].toReversed();
    embeds.push(
      found.map((match) => ({ run: run!, from: match.index, to: match.index + match[0].length, raw: match[1]! })),
    );
  }
  return embeds.flat();
}

function pageFor(path: string): HTMLElement {
  return element('div', { class: 'md-transclusion', 'data-transclusion-path': path });
}

function replaceEmbed({ run, from, to }: Embed, path: string): HTMLElement {
  // `run` keeps what stands before the embed and `rest` starts with it. After `to - from`
  // characters are deleted from `rest`, the page goes between the two.
  const rest = run.splitText(from);
  const page = pageFor(path);
  rest.deleteData(0, to - from);
  rest.before(page);
  return page;
}

/** Lines count from 0; `to` is not among them. */
export function sliceLines(text: string, from?: number | string, to?: number | string): string {
  const bound = (value: number | string): number => Math.max(0, Number(value) || 0);
  return text
    .split('\n')
    .slice(bound(from ?? 0), bound(to ?? Infinity))
    .join('\n');
}

async function renderTranscludedFragment(
  page: HTMLElement,
  path: string,
  text: string,
  { resources, current, visible = page.isConnected, markups }: Expansion,
): Promise<void> {
  // Texts that are alike share one rendering, whatever their paths, since the markup is made from
  // the text alone.
  const markup = markups.get(text) ?? (await renderMarkdown(text, resources.signal));
  // Checked after the wait, so an outdated drawing neither fills the page nor goes on to the
  // rules.
  if (!current()) return;
  markups.set(text, markup);
  page.replaceChildren(sanitizeToFragment(markup));
  hydratePreview(page);
  // Runs last, as the rules work on the page's finished elements. The embedded text is passed with
  // its own path and an origin that marks it as transcluded.
  await renderMarkdownTransforms(page, path, text, current, {
    origin: 'transcluded',
    sourceClass: 'resource',
    resources,
    visible,
  });
}

function bindTranscludedHead(slot: HTMLElement, candidate: string): void {
  const head = slot.querySelector<HTMLElement>(':scope > .md-transclusion-head');
  if (!head) return;
  const open = (event: Event): void => {
    event.preventDefault();
    markdownWorkspacePort()?.open(candidate);
  };
  head.classList.add(...(head.dataset['transclusionOpenClass']?.split(' ') ?? []));
  // Makes the head reachable with the Tab key and announces it as a link.
  Object.assign(head, { role: 'link', tabIndex: 0 });
  head.addEventListener('click', open);
  // The role alone brings no keyboard behaviour, so Enter has to be handled here.
  head.addEventListener('keydown', (event) => event.key === 'Enter' && open(event));
}
