/*
 * Keeps an editor's diagnostics in two forms: a tree of whole entries for lookups, and range sets
 * for drawing and for the severity of a stretch of text. prepareDiagnosticRanges sorts the entries
 * once and builds both. After an edit, map moves the range sets at once but leaves the tree,
 * adding the edit to a composed change through which tree positions are read later. Instances are
 * not altered, so another object means that something changed or moved.
 */
import { RangeSet, RangeSetBuilder, RangeValue, type ChangeDesc } from '@codemirror/state';
import { Decoration, type DecorationSet } from '@codemirror/view';
import { stableSortSteps } from '#core/shared/collections/stable-sort.ts';
import { finishSteps, type Steps } from '#core/shared/lifecycle/steps.ts';
import {
  compareDiagnostics,
  fadingName,
  onlyFades,
  SEVERITY_NAMES,
  SEVERITY_RANK,
  type FadingName,
  type SeverityName,
} from '../../../model/diagnostics/severity.ts';
import type { DiagnosticRanges } from '../base/text/diagnostic-ranges.ts';
import { DiagnosticMetadata, prepareDiagnosticMetadata, type DiagnosticEntry } from './diagnostic-metadata.ts';

class SeveritySpan extends RangeValue {
  // Like the marks, a span takes in no text that is typed at its ends.
  override startSide = 1;
  /**
   * With 'x' typed at 3, a span from 3 to 5 becomes 4 to 6; typed at 5, it stays 3 to 5.
   */
  override endSide = -1;
}

/** A finding where there is no text, such as in an empty document. */
class SeverityPoint extends RangeValue {
  override point = true;
}

/**
 * One object serves all spans, since the severity is told by the set that holds it.
 */
const SPAN = new SeveritySpan();
const POINT = new SeverityPoint();

/**
 * Calls make once for each name, so that builders, for example, are not shared between severities.
 */
function bySeverity<Value>(make: (severity: SeverityName) => Value): Readonly<Record<SeverityName, Value>> {
  return { error: make('error'), warning: make('warning'), info: make('info'), hint: make('hint') };
}

const MARKS = bySeverity((severity) => Decoration.mark({ class: `cm-lsp-diagnostic cm-lsp-diagnostic-${severity}` }));
const FADED: Readonly<Record<FadingName, Decoration>> = {
  unused: Decoration.mark({ class: 'cm-lsp-unused' }),
  outdated: Decoration.mark({ class: 'cm-lsp-outdated' }),
};

interface Contents {
  /**
   * Its positions belong to the text it was built for and hold for the present text only through
   * `changes`; marks and severities are already mapped.
   */
  readonly metadata: DiagnosticMetadata;
  readonly marks: DecorationSet;
  readonly severities: Readonly<Record<SeverityName, RangeSet<RangeValue>>>;
  /** Everything that was edited since the tree was built. */
  readonly changes: ChangeDesc | null;
  /** Lists the entries at an offset by where they start, not the worst first. */
  readonly orderByPosition: boolean;
}

/** The diagnostics of one editor. Typing makes a new value that shares the tree; nothing is built again. */
export class EditorDiagnosticRanges implements DiagnosticRanges {
  static readonly empty = new EditorDiagnosticRanges({
    metadata: new DiagnosticMetadata(null, 0),
    marks: Decoration.none,
    severities: bySeverity(() => RangeSet.empty),
    changes: null,
    orderByPosition: false,
  });

  readonly #contents: Contents;

  constructor(contents: Contents) {
    this.#contents = contents;
  }

  get marks(): DecorationSet {
    return this.#contents.marks;
  }

  /** Walks all entries once the text was edited: not for every keystroke. */
  get length(): number {
    const { metadata, changes } = this.#contents;
    // The size still counts entries whose text was deleted since, which the walk leaves out.
    return changes ? metadata.entries(changes).reduce((count) => count + 1, 0) : metadata.size;
  }

  *[Symbol.iterator](): Generator<DiagnosticEntry, void, void> {
    const { metadata, changes } = this.#contents;
    // An unedited tree hands out its own entries, so a copy keeps callers from altering them.
    for (const entry of metadata.entries(changes)) yield { ...entry };
  }

  map(edit: ChangeDesc, hasChanged = !edit.empty): EditorDiagnosticRanges {
    const { metadata, marks, severities, changes, orderByPosition } = this.#contents;
    // Returning the same object matters: the diagnostic gutter compares by identity to decide
    // whether its markers changed.
    if (!hasChanged || metadata.size === 0) return this;
    return new EditorDiagnosticRanges({
      metadata,
      marks: marks.map(edit),
      severities: bySeverity((severity) => severities[severity].map(edit)),
      changes: changes ? changes.composeDesc(edit) : edit,
      orderByPosition,
    });
  }

  at(offset: number): DiagnosticEntry[] {
    return finishSteps(this.atSteps(offset));
  }

  *atSteps(offset: number): Steps<DiagnosticEntry[]> {
    const { metadata, changes, orderByPosition } = this.#contents;
    const found = yield* metadata.atSteps(offset, changes);
    const sorted = yield* stableSortSteps(found, orderByPosition ? byPosition : worstFirst);
    const copies: DiagnosticEntry[] = [];
    for (const entry of sorted) {
      copies.push({ ...entry });
      yield;
    }
    return copies;
  }

  /**
   * Looks for the very object that was published, not for an equal one. Undefined also once its
   * text is deleted.
   */
  placeOf(diagnostic: object): number | undefined {
    const { metadata, changes } = this.#contents;
    return metadata.entries(changes).find((entry) => entry.diagnostic === diagnostic)?.from;
  }

  severity(from: number, to: number, strict = false): SeverityName | null {
    const { severities, changes } = this.#contents;
    // The first severity with a hit is the answer, so the order of these names decides which one
    // wins.
    for (const severity of SEVERITY_NAMES) {
      let isFound = false;
      severities[severity].between(from, to, (start, end) => {
        // After an edit, empty ranges no longer count, just as mapDiagnosticEntry drops them. For
        // a range from 3 to 5 and a question from 5 to 6, touching is enough unless strict is set.
        isFound = !(changes && start === end) && (!strict || (start < to && end > from));
        // False ends the search. Going on would let a later range that does not fit overwrite the
        // hit.
        return isFound ? false : undefined;
      });
      if (isFound) return severity;
    }
    return null;
  }
}

function byPosition(first: DiagnosticEntry, second: DiagnosticEntry): number {
  return compareDiagnostics(first.diagnostic, second.diagnostic) || first.order - second.order;
}

function worstFirst(first: DiagnosticEntry, second: DiagnosticEntry): number {
  return SEVERITY_RANK[first.severity] - SEVERITY_RANK[second.severity] || first.order - second.order;
}

export function* prepareDiagnosticRanges(
  unsorted: readonly DiagnosticEntry[],
  orderByPosition = false,
): Steps<EditorDiagnosticRanges> {
  // The tree and the builders both need ascending starts. Ending first matters too: at one offset
  // a point has to be added before a span, whose start side is higher, or the builder throws.
  const entries = yield* stableSortSteps(unsorted, (first, second) => first.from - second.from || first.to - second.to);
  const metadata = yield* prepareDiagnosticMetadata(entries);
  const marks = new RangeSetBuilder<Decoration>();
  const builders = bySeverity(() => new RangeSetBuilder<RangeValue>());
  for (const { from, to, severity, diagnostic } of entries) {
    const fading = fadingName(diagnostic);
    if (from < to && fading) marks.add(from, to, FADED[fading]);
    // What only fades gets no severity, so severity() passes over it while at() still lists it.
    if (!onlyFades(diagnostic)) {
      if (from < to) marks.add(from, to, MARKS[severity]);
      builders[severity].add(from, to, from < to ? SPAN : POINT);
    }
    yield;
  }
  const severities = bySeverity((severity) => builders[severity].finish());
  return new EditorDiagnosticRanges({ metadata, marks: marks.finish(), severities, changes: null, orderByPosition });
}
