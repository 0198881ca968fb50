/*
 * Describes, as plain data, what may be kept of the JSON that kubectl prints. Tables and watches
 * share one summary, which copies only the members it lists; a single resource is copied whole,
 * with rules that protect its sensitive places. Secrets have a tree of their own, built by one
 * function, in which the caller decides what becomes of the values: a mere test for emptiness or a
 * protected text. Listed and watched rows reuse the same nodes, so a row has the same shape
 * whichever way it arrives.
 */
import {
  COPY_BOUNDS,
  KIB,
  list,
  MAX_PROJECTED_ITEMS,
  object,
  type PluginNativeProjector,
  type ProjectorCopyNode,
  type ProjectorField,
  type ProjectorNode,
  type ProjectorProtectRule,
} from './descriptor.ts';

const KUBERNETES_TEXT: ProjectorNode = { t: 'text', max: 1024 };
const OPTIONAL_TEXT: ProjectorNode = { t: 'optional', node: KUBERNETES_TEXT };
/**
 * Shared by the lists of resources and of Secrets and by the watches, where it counts events and
 * not distinct resources.
 */
const MAX_LISTED_RESOURCES = 5000;
const MAX_CONTEXTS = 256;
/**
 * 64 * 1024 = 65,536 for one value. The set that receives the values is bounded at 256 KiB, which
 * four values of that length in one-byte characters already reach.
 */
const MAX_SECRET_VALUE_CHARS = 64 * KIB;

/** A row of a table: who it is and how it fares. No kind keeps a secret in any of these. */
const SUMMARY: ProjectorCopyNode = {
  t: 'copy',
  keep: [
    ['apiVersion'],
    ['kind'],
    ...[
      'name',
      'namespace',
      'uid',
      'resourceVersion',
      'creationTimestamp',
      'deletionTimestamp',
      'labels',
      'ownerReferences',
    ].map((name) => ['metadata', name]),
    ...['replicas', 'nodeName', 'type', 'clusterIP', 'ports', 'schedule', 'suspend', 'unschedulable'].map((name) => [
      'spec',
      name,
    ]),
    ...['containers', 'initContainers'].flatMap((holder) =>
      ['name', 'image'].map((name) => ['spec', holder, '*', name]),
    ),
    ...[
      'phase',
      'podIP',
      'replicas',
      'readyReplicas',
      'availableReplicas',
      'updatedReplicas',
      'succeeded',
      'failed',
      'loadBalancer',
    ].map((name) => ['status', name]),
    ...['type', 'status', 'reason'].map((name) => ['status', 'conditions', '*', name]),
    ...['name', 'ready', 'restartCount'].map((name) => ['status', 'containerStatuses', '*', name]),
    ['status', 'containerStatuses', '*', 'state', '*', 'reason'],
    ...['type', 'reason', 'message', 'count', 'lastTimestamp'].map((name) => ({ leaf: [name] })),
  ],
  ...COPY_BOUNDS,
};

/** Where a pod, a pod template, a workload and a cron job describe their containers. */
const POD_SPECS = [
  ['spec'],
  ['template', 'spec'],
  ['spec', 'template', 'spec'],
  ['spec', 'jobTemplate', 'spec', 'template', 'spec'],
];

/** Any resource may turn out to be a Secret. The annotation repeats the whole resource as it was applied. */
const SENSITIVE_IN_RESOURCE: readonly ProjectorProtectRule[] = [
  ...POD_SPECS.map((spec) => ({ path: [...spec, '*', '*', 'env', '*', 'value'], set: 'environment' })),
  ...['data', 'stringData'].map((holder) => ({ path: [holder, '*'], set: 'data' })),
  { path: ['metadata', 'annotations', 'kubectl.kubernetes.io/last-applied-configuration'], set: null },
];

/**
 * Shared by the whole resource and both reveals, so its limit changes for all of them at once. `as
 * const` keeps the class a literal type, which the projector's type requires.
 */
const SECRET_DATA = { class: 'secret-data', maxBytes: 256 * KIB } as const;

/**
 * SUMMARY has no protect rules, so no set is declared here. A member added to its keep list would
 * come through as it stands, both here and in the watch; 'data' would bring the values of Secrets
 * with it. The list's own `resourceVersion` is kept because a watch can start from it.
 */
export const KUBERNETES_RESOURCE_LIST_PROJECTOR: PluginNativeProjector = {
  id: 'kubernetes.resources@1',
  format: 'json',
  protected: {},
  truncations: ['items'],
  root: object(
    ['resourceVersion', ['metadata', 'resourceVersion'], OPTIONAL_TEXT],
    ['items', ['items'], list('items', SUMMARY, MAX_LISTED_RESOURCES)],
  ),
};

/** One resource, whole. Asked without a name the tool answers a list, whose items are protected alike. */
export const KUBERNETES_RESOURCE_PROJECTOR: PluginNativeProjector = {
  id: 'kubernetes.resource@1',
  format: 'json',
  protected: { environment: { class: 'environment-value', maxBytes: 32 * KIB }, data: SECRET_DATA },
  truncations: [],
  root: {
    t: 'copy',
    protect: SENSITIVE_IN_RESOURCE.flatMap((rule) => [rule, { ...rule, path: ['items', '*', ...rule.path] }]),
    ...COPY_BOUNDS,
  },
};

/**
 * Wraps a resource's tree in the envelope of a watch, one object with `type` and `object` for each
 * event. What it cuts is counted under 'events', so a projector that uses it must declare that
 * counter.
 */
function watchEvents(resource: ProjectorNode): ProjectorNode {
  return list(
    'events',
    object(['type', ['type'], KUBERNETES_TEXT], ['object', ['object'], resource]),
    MAX_LISTED_RESOURCES,
  );
}

export const KUBERNETES_WATCH_EVENTS_PROJECTOR: PluginNativeProjector = {
  id: 'kubernetes.watch-events@1',
  format: 'json-lines',
  protected: {},
  truncations: ['events'],
  root: watchEvents(SUMMARY),
};

/**
 * Either half may be absent: asked for the client alone, kubectl prints no `serverVersion`.
 */
export const KUBERNETES_VERSION_PROJECTOR: PluginNativeProjector = {
  id: 'kubernetes.version@1',
  format: 'json',
  protected: {},
  truncations: [],
  root: object(
    ['client', ['clientVersion', 'gitVersion'], OPTIONAL_TEXT],
    ['server', ['serverVersion', 'gitVersion'], OPTIONAL_TEXT],
  ),
};

/** Of "kubectl config view". Servers and users' credentials are left out. */
export const KUBERNETES_CONTEXT_LIST_PROJECTOR: PluginNativeProjector = {
  id: 'kubernetes.contexts@1',
  format: 'json',
  protected: {},
  truncations: ['contexts'],
  root: object(
    ['current', ['current-context'], OPTIONAL_TEXT],
    [
      'contexts',
      ['contexts'],
      list(
        'contexts',
        object(
          ['context', [], { t: 'entity', kind: 'context', displayName: ['name'], hidden: [['name', ['name']]] }],
          ['namespace', ['context', 'namespace'], OPTIONAL_TEXT],
        ),
        MAX_CONTEXTS,
      ),
    ],
  ),
};

/** A Secret's identity, and one row for each key of its data. */
function secret(valueName: string, value: ProjectorNode): ProjectorNode {
  // The return type keeps each row a tuple of name, path and node; without it the rows would widen
  // to plain arrays and not fit `object`.
  const identity = ['name', 'namespace', 'uid', 'resourceVersion', 'creationTimestamp'].map((name): ProjectorField => [
    name,
    ['metadata', name],
    OPTIONAL_TEXT,
  ]);
  // Turns the map of data into rows. With a `valueName` of 'value', an entry `user: 'aGk='`
  // becomes a row whose `key` is 'user' and whose `value` is whatever the given node makes of
  // 'aGk='. Rows beyond 1000 are counted under 'keys', which the projector must declare.
  const keys: ProjectorNode = {
    t: 'entries',
    max: MAX_PROJECTED_ITEMS,
    truncation: 'keys',
    keyName: 'key',
    valueName,
    key: KUBERNETES_TEXT,
    value,
  };
  // Reading `data` alone is enough, because Kubernetes merges `stringData` into it on writing and
  // never returns that member.
  return object(...identity, ['type', ['type'], OPTIONAL_TEXT], ['keys', ['data'], keys]);
}

/**
 * Only the outcome of the comparison goes out, under `empty`, and not the value. The projectors
 * built on this node therefore declare no protected set.
 */
const SECRET_WITHOUT_VALUES = secret('empty', { t: 'is', value: '' });

/**
 * Needs two counters, since the rows of keys are nested in the list of events and either may be
 * cut.
 */
export const KUBERNETES_SECRET_LINES_PROJECTOR: PluginNativeProjector = {
  id: 'kubernetes.secret-lines@1',
  format: 'json-lines',
  protected: {},
  truncations: ['events', 'keys'],
  root: watchEvents(SECRET_WITHOUT_VALUES),
};

export const KUBERNETES_SECRET_LIST_PROJECTOR: PluginNativeProjector = {
  id: 'kubernetes.secrets@1',
  format: 'json',
  protected: {},
  truncations: ['items', 'keys'],
  root: object(['items', ['items'], list('items', SECRET_WITHOUT_VALUES, MAX_LISTED_RESOURCES)]),
};

/**
 * The root is one Secret with no list around it, so 'keys' is the only counter.
 */
export const KUBERNETES_SECRET_METADATA_PROJECTOR: PluginNativeProjector = {
  id: 'kubernetes.secret-metadata@1',
  format: 'json',
  protected: {},
  truncations: ['keys'],
  root: SECRET_WITHOUT_VALUES,
};

/**
 * Values enter the 'data' set in the form in which the Secret holds them, which is base64: 'aGk='
 * stays 'aGk='.
 */
export const KUBERNETES_SECRET_REVEAL_PROJECTOR: PluginNativeProjector = {
  id: 'kubernetes.secret-reveal@1',
  format: 'json',
  protected: { data: SECRET_DATA },
  truncations: ['keys'],
  root: secret('value', { t: 'protected', set: 'data', max: MAX_SECRET_VALUE_CHARS }),
};

/**
 * Differs from the reveal above only in decoding, so 'aGk=' enters the set as 'hi'. The id and the
 * root must stand after the spread, or the copied ones would win.
 */
export const KUBERNETES_SECRET_REVEAL_DECODED_PROJECTOR: PluginNativeProjector = {
  ...KUBERNETES_SECRET_REVEAL_PROJECTOR,
  id: 'kubernetes.secret-reveal-decoded@1',
  root: secret('value', { t: 'protected', set: 'data', max: MAX_SECRET_VALUE_CHARS, decode: 'base64-utf8' }),
};
