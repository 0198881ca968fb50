/*
 * Builds the docks with the views for problems, output, environment and timeline, and links them
 * to the open documents and the host. The journal, the output store and the problem slot are
 * created here, shared with the docks and returned, so that other parts write to the same objects
 * the views show. The tabs are built later, so they are reached through a function that must not
 * be called during the composition, only from the callbacks. Helpers turn a problem into a place
 * in its file, choose the order of icons and serve the timeline.
 */
import type { HostApi } from '#contracts/shared/channels/host-api.ts';
import type { SettingsPatch, SettingsSnapshot } from '#contracts/shared/settings/snapshot.ts';
import { baseName } from '#core/shared/files/base-name.ts';
import { DEFAULT_SETTINGS } from '#core/shared/settings/defaults.ts';
import type { Tabs } from '../application/tabs/compose-tabs.ts';
import type { SettingsService } from '../settings/settings-service.ts';
import { composeDocks, type Docks, type DocksPorts } from '../plugin-host/views/compose-docks.ts';
import { relativeTo } from '../ui/palette/paths.ts';
import { OutputStore } from '../ui/panels/output/output-store.ts';
import type { Problem } from '../ui/panels/problems/contract.ts';
import { ProblemSlot } from '../ui/panels/problems/problem-slot.ts';
import type { Skeleton } from '../ui/skeleton.ts';
import { EnvironmentJournal } from '../ui/views/environment/journal.ts';
import type { TimelinePorts } from '../ui/views/timeline/contract.ts';
import {
  changeInPlaces,
  diagnosticRanges,
  editorTextOf,
  positionAtOffset,
  textChanges,
} from '../workbench/editor/contract.ts';
import type { Tab } from '../workbench/tabs/contract.ts';
import type { FeatureSet } from './features/feature-set.ts';
import type { RendererProductOptions } from './product-options.ts';

export interface PanelsCompositionPorts extends Pick<DocksPorts, 'sidebar' | 'activatePanel'> {
  readonly product: RendererProductOptions;
  readonly page: Skeleton;
  readonly hostApi: HostApi;
  readonly settings: SettingsService;
  /** Asked when a view needs them; they are built later. */
  readonly tabs: () => Tabs;
  readonly features: Pick<FeatureSet, 'ports'>;
  readonly persist: (patch: SettingsPatch) => void;
  readonly bottomChanged: () => void;
  readonly notify: (message: string, isError?: boolean) => void;
  readonly runBackground: (label: string, operation: () => Promise<unknown>) => void;
}

export interface Panels extends Docks {
  /** What is wrong around the window. */
  readonly journal: EnvironmentJournal;
  /** Where programs behind the workbench write. */
  readonly output: OutputStore;
  readonly problemStore: ProblemSlot;
}

/** Joins docks, bottom panel and their views with the window's documents and the host. */
export function composePanels(ports: PanelsCompositionPorts): Panels {
  const { settings, tabs, runBackground } = ports;
  const journal = new EnvironmentJournal();
  // The limit is passed as a function, so the store can follow a changed setting.
  const output = new OutputStore(() => settings.current.outputScrollback);
  const problemStore = new ProblemSlot();
  const docks = composeDocks(ports.page, {
    // Worked out at each request, so the product's order gives way as soon as a person arranges
    // the icons.
    settings: () => withProductOrder(settings.current, ports.product),
    defaults: () => DEFAULT_SETTINGS,
    persist: ports.persist,
    bottomChanged: ports.bottomChanged,
    sidebar: ports.sidebar,
    activatePanel: ports.activatePanel,
    problemStore,
    problems: {
      displayPath: (path) => relativeTo(path, tabs().workspace.folders),
      // The place is determined before the file opens, so it comes from an editor that already
      // holds the file, or else from the range of the problem itself.
      open: (path, problem) =>
        runBackground('open problem', () =>
          tabs().editorTabs.openFilePath(path, placeOfProblem(tabs(), path, problem)),
        ),
      // The feature ports are read when the call comes, not when the panels are built.
      diagnosticAssistant: (...problem) => ports.features.ports.diagnosticAssistant(...problem),
      diagnosticAssistantAvailable: (fix) => ports.features.ports.diagnosticAssistantAvailable(fix),
    },
    output,
    journal,
    timeline: timelinePorts(ports),
  });
  return { ...docks, journal, output, problemStore };
}

/** Counted from one. What was typed since moves a problem, as its editor knows. */
function placeOfProblem({ sessions }: Tabs, path: string, problem: Problem): { line: number; column: number } {
  // If several editors show the file, the first one decides the place.
  const [editor] = sessions.editorFiles.forFile(path);
  const place = editor?.view.state.facet(diagnosticRanges)?.placeOf(problem);
  const { line, character } =
    place === undefined ? problem.range.start : positionAtOffset(editor!.view.state.doc, place);
  return { line: line + 1, column: character + 1 };
}

/** The product's order of icons holds until a person has arranged them. */
function withProductOrder(settings: SettingsSnapshot, { policy }: RendererProductOptions): SettingsSnapshot {
  // A product may order only one side; the other keeps the order from the settings.
  const { left = settings.leftPanelOrder, right = settings.panelOrder } = policy?.panels ?? {};
  const orderOf = ({ leftPanelOrder, panelOrder }: SettingsSnapshot) => JSON.stringify([leftPanelOrder, panelOrder]);
  // Compared as text, because equal arrays are still different objects. Both sides count as one
  // arrangement: whoever moved an icon only on the right also keeps their own left side. Going
  // back to the exact default order brings the product's order back.
  if (orderOf(settings) !== orderOf(DEFAULT_SETTINGS)) return settings;
  return { ...settings, leftPanelOrder: left, panelOrder: right };
}

function timelinePorts({ hostApi, tabs, notify }: PanelsCompositionPorts): TimelinePorts {
  /** While versions of it are compared, or its preview is in front, a document stays the one in question. */
  const activeDocument = (): Tab | undefined => {
    const { groups } = tabs();
    const { activeTab } = groups;
    // A tab that names a source stands for that document. If the source is closed, the result is
    // undefined, not the tab in front.
    return activeTab?.sourceTabId === undefined ? activeTab : groups.findTab(activeTab.sourceTabId)?.tab;
  };
  const editorOf = (document: Tab | undefined) => document && tabs().sessions.getEditor(document.id);
  return {
    activeFilePath: () => activeDocument()?.filePath,
    // Without a document or an editor the content is an empty string, so the timeline needs no
    // check of its own.
    activeContent: () => editorOf(activeDocument())?.getDoc() ?? '',
    list: hostApi.historyList,
    read: hostApi.historyRead,
    compare(path, label, text) {
      const name = baseName(path);
      // Fixed now, since the comparison itself may come to the front. The text on its side is
      // still read at each request and so includes later edits, and it is undefined once the
      // editor is gone.
      const document = activeDocument();
      tabs().comparisons?.open(
        `${name} (${label})`,
        { title: label, text: () => text },
        { title: name, text: () => editorOf(document)?.getDoc() },
        document?.id,
      );
    },
    restore(_path, text) {
      const document = activeDocument();
      const view = editorOf(document)?.view;
      // A document without an editor is left as it is.
      if (!view) return;
      const { text: restored } = editorTextOf(text, document?.eol ?? 'lf');
      const changes = textChanges(view.state.doc, restored, true);
      // The old text enters the open editor as an edit and is not written to the disk here. In
      // CodeMirror the event also counts as "input", so extensions that look for input see it too.
      view.dispatch({ ...changeInPlaces(view.state, changes), userEvent: 'input.restore' });
    },
    notify,
    historyImages: { preview: hostApi.historyImagePreview, restore: ({ token }) => hostApi.historyImageRestore(token) },
  };
}
