/*
 * Draws a column that marks the costly lines of a profile, fainter where the share is smaller. A
 * push drops lines outside the document, compares the rest with what is shown, and then fills or
 * empties the column's slot. The gutter looks its marks up by line number in a state field. Edits
 * do not move them: a mark stays at its number until the next push.
 */
import { Prec, StateEffect, StateField } from '@codemirror/state';
import { type EditorView, gutter, GutterMarker } from '@codemirror/view';
import { t } from '#contracts/shared/i18n/translation.ts';
import type { ProfileCost } from '#core/shared/developer/insights/profile-document.ts';
import { element } from '../../../ui/kit/element.ts';
import { formatTenths } from '../../../ui/views/format.ts';
import { fillSlot, profileSlot } from './gutter-slots.ts';
import './insights.css';

export interface HotLine {
  /** Counted from one. */
  readonly line: number;
  readonly percent: number;
  readonly cost: ProfileCost;
}

type HotLines = ReadonlyMap<number, HotLine>;

const FAINTEST = 0.2;
const NO_HOT_LINES: HotLines = new Map();
const setHotLines = StateEffect.define<HotLines>();
const hotLines = StateField.define<HotLines>({
  create: () => NO_HOT_LINES,
  // Without a push the same map is returned, and `lineMarkerChange` relies on that identity.
  update: (value, { effects }) => effects.findLast((effect) => effect.is(setHotLines))?.value ?? value,
});

function isEquallyHot(left: HotLine, right: HotLine | undefined): boolean {
  return left.percent === right?.percent && left.cost === right.cost;
}

function sameHotLines(left: HotLines, right: HotLines): boolean {
  // With equal sizes one direction is enough: a line that `right` lacks gives undefined, which
  // equals no percentage.
  return left.size === right.size && left.values().every((each) => isEquallyHot(each, right.get(each.line)));
}

class HotMarker extends GutterMarker {
  readonly value: HotLine;

  constructor(value: HotLine) {
    super();
    this.value = value;
  }

  override eq(other: HotMarker): boolean {
    return isEquallyHot(this.value, other.value);
  }

  override toDOM(): Node {
    const { percent, cost } = this.value;
    const label = t('profiles.hotLine', {
      percent: formatTenths(percent),
      cost: t(`profiles.${cost}`),
    });
    const mark = element('span', { class: 'cm-profile-hot-line', title: label, 'aria-label': label }, '▌');
    // A share of 60 percent gives an opacity of 0.6; one of 5 percent would give 0.05 and is
    // raised to 0.2 to stay visible.
    mark.style.opacity = String(Math.max(FAINTEST, percent / 100));
    return mark;
  }
}

const column = [
  hotLines,
  Prec.high(
    gutter({
      class: 'cm-profile-gutter',
      lineMarker({ state }, { from }) {
        const hot = state.field(hotLines).get(state.doc.lineAt(from).number);
        return hot ? new HotMarker(hot) : null;
      },
      lineMarkerChange: ({ startState, state }) => startState.field(hotLines, false) !== state.field(hotLines),
    }),
  ),
];

/** Answers whether the editor's hot lines changed. An empty list clears them. */
export function pushProfileGutter(view: EditorView, lines: readonly HotLine[]): boolean {
  const { state } = view;
  if (profileSlot.get(state) === undefined) return false;
  // Of two entries for one line, the map keeps the later.
  const next = new Map(lines.filter(({ line }) => line >= 1 && line <= state.doc.lines).map((hot) => [hot.line, hot]));
  if (sameHotLines(state.field(hotLines, false) ?? NO_HOT_LINES, next)) return false;
  fillSlot(view, profileSlot, column, next.size > 0 ? setHotLines.of(next) : null);
  return true;
}
