/** The widgets that one versioned operation asks for by name. */
import { asText, ownRow } from '../../contracts/own.ts';
import { hasOnlyKeys, isRecord, membersOf } from '../../workers/argument-primitives/primitives.ts';
import { nullable, type Tested } from '../../workers/argument-primitives/shapes.ts';
import { isPluginInlineDiffProps } from '../inline-diff.ts';
import {
  isPluginViewDiff,
  isPluginViewLaneGraph,
  isPluginViewLocalControls,
  isPluginViewSuggestions,
  isPluginViewTextLog,
  isPluginViewVirtualList,
} from './widget-properties.ts';

export const PLUGIN_VIEW_HOST_COMPONENT_VERSION = 1;

/**
 * The codes that hostComponentRefusal puts into its text, listed in the order in which it
 * considers them.
 */
export const PLUGIN_VIEW_HOST_COMPONENT_REFUSALS = Object.freeze({
  unsupportedVersion: 'unsupported_version',
  unknownComponent: 'unknown_component',
  invalidProps: 'invalid_props',
});

/** Null takes the widget away. */
const PROPS = {
  'lane-graph': isPluginViewLaneGraph,
  diff: isPluginViewDiff,
  'text-log': isPluginViewTextLog,
  suggestions: nullable(isPluginViewSuggestions),
  'virtual-list': isPluginViewVirtualList,
  'local-controls': isPluginViewLocalControls,
  'inline-diff-review': nullable(isPluginInlineDiffProps),
};
/**
 * The same table under a looser type: it can be asked for any name, while PROPS keeps the exact
 * tests from which the types below are derived.
 */
const PROPS_BY_NAME: Readonly<Record<string, (props: unknown) => boolean>> = PROPS;

export type PluginViewComponentName = keyof typeof PROPS;
export type PluginViewComponentProps<Name extends PluginViewComponentName> = Tested<(typeof PROPS)[Name]>;
/**
 * Indexing the mapped type by its own names turns it into a union with one member for each widget,
 * so testing `component` also narrows `props`.
 */
export type PluginViewHostComponent = {
  [Name in PluginViewComponentName]: {
    readonly version: typeof PLUGIN_VIEW_HOST_COMPONENT_VERSION;
    readonly component: Name;
    readonly props: PluginViewComponentProps<Name>;
  };
}[PluginViewComponentName];

/**
 * Takes just the three members, so an operation that still carries `op` or `id` is refused. An
 * unknown name has no test and gives undefined, which is not true. Null props pass for
 * "suggestions" but not for "diff".
 */
export function isPluginViewHostComponent(value: unknown): value is PluginViewHostComponent {
  return (
    isRecord(value) &&
    hasOnlyKeys(value, ['version', 'component', 'props']) &&
    value['version'] === PLUGIN_VIEW_HOST_COMPONENT_VERSION &&
    ownRow(PROPS_BY_NAME, value['component'])?.(value['props']) === true
  );
}

/** Why a "host-component" operation was refused. */
export function hostComponentRefusal(op: unknown): string {
  // Expects an operation that was already refused and does not test the props itself: with a good
  // version and a known name it blames the props.
  const { unsupportedVersion, unknownComponent, invalidProps } = PLUGIN_VIEW_HOST_COMPONENT_REFUSALS;
  const { version, component } = membersOf(op);
  if (version !== PLUGIN_VIEW_HOST_COMPONENT_VERSION) {
    return `host-component ${unsupportedVersion} version=${asText(version)}`;
  }
  // A name that is not a string is not echoed: 4 is reported as `component=unknown`. The table has
  // no widget of that name, so the code is `unknown_component`.
  const name = typeof component === 'string' ? component : 'unknown';
  return `host-component ${ownRow(PROPS_BY_NAME, name) ? invalidProps : unknownComponent} component=${name}`;
}
