/*
 * Assembles folding for an editor: placeholders with summaries, a gutter, server ranges, region
 * markers and keys. When folding is off, the extension is empty, so the server range field does
 * not come with it and readers must allow for its absence.
 */
import { codeFolding, foldGutter, foldKeymap, foldService } from '@codemirror/language';
import type { Extension } from '@codemirror/state';
import { keymap } from '@codemirror/view';
import { element } from '../../../ui/kit/element.ts';
import type { EditorContext } from '../contract.ts';
import { foldingKeys } from './fold-commands.ts';
import { foldSummary, foldSummaryRefresh, placeholderDOM } from './fold-summary.ts';
import './folding.css';
import { regionMarkers, regionRangeAt } from './region-markers.ts';
import { foldLinesBelow } from './lines-below.ts';
import { lspFoldRangesField, lspRangeOnLine } from './server-ranges.ts';

/** Folding, unless the setting or a large file forbids it. */
export function folding({ settings, largeFile }: EditorContext): Extension {
  return settings.folding && !largeFile ? foldingExtension() : [];
}

/** The first fold service that answers wins: language server, then region marker, then grammar. */
export function foldingExtension(): Extension {
  return [
    codeFolding({ placeholderText: '⋯', preparePlaceholder: foldSummary, placeholderDOM }),
    foldGutter({
      markerDOM: (open) =>
        element('span', { class: `cm-fold-marker cm-fold-${open ? 'open' : 'closed'}` }, open ? '⌄' : '›'),
      // The gutter redraws by itself for edits and new syntax trees, but it does not know the
      // server's ranges. Without this check, markers would stay outdated when those arrive without
      // an edit.
      foldingChanged: ({ startState, state }) =>
        startState.field(lspFoldRangesField, false) !== state.field(lspFoldRangesField, false),
    }),
    lspFoldRangesField,
    regionMarkers,
    foldService.of(lspRangeOnLine),
    foldService.of(regionRangeAt),
    foldSummaryRefresh,
    foldLinesBelow,
    keymap.of([...foldKeymap, ...foldingKeys]),
  ];
}
