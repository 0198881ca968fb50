/*
 * Draws a plugin's line markers in a gutter column and reports clicks and keys on its lines back
 * to the plugin. `PathLists` keeps the markers for each path and feeds them into an editor field,
 * from which the column looks up the marker for each line it draws. Edits move the markers through
 * `movedSpans` until the plugin publishes a new list. Actions go the other way, through the hooks,
 * with the line number at the time of the event.
 */
import type { Extension } from '@codemirror/state';
import { gutter, GutterMarker } from '@codemirror/view';
import type { GutterMarker as Marker, GutterSpec } from '#contracts/plugin-api/workers/argument-primitives/editor.ts';
import { element } from '../../ui/kit/element.ts';
import { movedSpans } from '../../workbench/editor/contract.ts';
import type { EditorHooks } from './contract.ts';
import { PathLists } from './drawing.ts';
import { pluginKeys } from './editor-keys.ts';

type Face = Omit<Marker, 'from' | 'to'>;

function sameFace(first: Face, second: Face): boolean {
  return first.class === second.class && first.text === second.text && first.title === second.title;
}

/**
 * Order counts: the same markers in another sequence are treated as a change and pushed again.
 */
export function sameGutterMarkers(current: readonly Marker[], next: readonly Marker[]): boolean {
  const isSame = (marker: Marker, other: Marker): boolean =>
    marker.from === other.from && marker.to === other.to && sameFace(marker, other);
  return current.length === next.length && current.every((marker, index) => isSame(marker, next[index]!));
}

class FaceMarker extends GutterMarker {
  readonly face: Face;

  constructor(face: Face) {
    super();
    this.face = face;
  }

  /**
   * Lets the editor keep the element it has when a redraw yields a marker that looks the same.
   */
  override eq(other: FaceMarker): boolean {
    return sameFace(this.face, other.face);
  }

  override toDOM(): HTMLElement {
    return element('span', { class: this.face.class, title: this.face.title }, this.face.text ?? '');
  }
}

/** A column of a plugin's markers beside the text of every file. */
export function createPluginGutter({ id: gutterId, spacer, keys = [], ...spec }: GutterSpec, hooks: EditorHooks) {
  const lists = new PathLists<Marker>({
    isSame: sameGutterMarkers,
    moved: movedSpans,
    // Tells the plugin which paths have an open editor, so each open is followed by a close unless
    // the bridge is disposed first.
    viewChanged: (path, open) => hooks.post({ type: 'gutter-view', gutterId, path, open }),
  });
  const { field } = lists;

  function buildExtension(path: string): Extension {
    const report = (line: number, action: object): true => {
      // The gesture begins before the message leaves, so it is already open when the plugin
      // reacts. Returning true marks the event as handled.
      hooks.beginGesture(spec.actionSlots);
      hooks.post({ type: 'gutter-action', gutterId, path, line, ...action });
      return true;
    };
    const column = gutter({
      class: `cm-plugin-gutter ${spec.class ?? ''}`.trim(),
      ...(spacer && { initialSpacer: () => new FaceMarker(spacer) }),
      lineMarker({ state }, block) {
        const markers = state.field(field);
        if (markers.length === 0) return null;
        const line = state.doc.lineAt(block.from).number;
        // Both ends are line numbers from 1 and belong to the span, so 2 to 4 marks three lines.
        // Where spans overlap, the first in the list wins.
        const marker = markers.find(({ from, to }) => from <= line && line <= to);
        return marker ? new FaceMarker(marker) : null;
      },
      // Comparing references is enough, because the field keeps its array until a push or an edit
      // replaces it. The old state may not have the field yet, hence `false`.
      lineMarkerChange: ({ startState, state }) => startState.field(field, false) !== state.field(field),
      domEventHandlers: {
        mousedown({ state }, block, event) {
          const { clientX: x, clientY: y } = event as MouseEvent;
          return report(state.doc.lineAt(block.from).number, { action: 'click', x, y });
        },
      },
    });
    const bindings = pluginKeys(keys, hooks.platform, (key, { state }) =>
      report(state.doc.lineAt(state.selection.main.head).number, { action: 'key', key }),
    );
    return [lists.extensionFor(path), column, keys.length > 0 ? bindings : []];
  }

  // Throws if the plugin is no longer running, in which case `Drawings.register` stores nothing.
  const registration = hooks.register(buildExtension);
  return {
    publish: (path: string, markers: readonly Marker[]): void => lists.publish(path, markers),
    dispose: (): void => registration.dispose(),
  };
}
