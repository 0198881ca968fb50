/*
 * Describes, as plain data, what may be kept of the JSON that docker commands print. Some
 * projectors pick named fields one by one, so a field that docker adds later stays out until it is
 * listed; the two for inspection copy everything and protect chosen places, so a new field comes
 * through unless a rule covers it. The sets and counters that a tree names are the ones its
 * projector declares under `protected` and `truncations`, and both sides have to change together.
 * The lists of contexts and projects turn each item into an entity, read from the item itself by
 * an empty path.
 */
import {
  COPY_BOUNDS,
  KIB,
  list,
  MAX_PROJECTED_ITEMS,
  object,
  type PluginNativeProjector,
  type ProjectorNode,
  type ProjectorProtectRule,
} from './descriptor.ts';

/**
 * The bound for ordinary docker texts; the container's id has a tighter one of its own.
 */
const DOCKER_TEXT: ProjectorNode = { t: 'text', max: 4096 };
/**
 * Caps the lists of contexts and of compose projects, in place of the 1000 that `list` takes by
 * default.
 */
const MAX_ENTITIES = 256;

/** Of "docker container inspect". */
export const DOCKER_CONTAINER_DETAILS_PROJECTOR: PluginNativeProjector = {
  id: 'docker.container-details@1',
  format: 'json',
  protected: {
    environment: { class: 'environment-value', maxBytes: 32 * KIB },
    mounts: { class: 'absolute-path', maxBytes: 16 * KIB },
  },
  truncations: ['ports', 'mounts', 'environment'],
  root: {
    t: 'first',
    node: object(
      ['id', ['Id'], { t: 'text', max: 256 }],
      ['user', ['Config', 'User'], DOCKER_TEXT],
      ['workdir', ['Config', 'WorkingDir'], DOCKER_TEXT],
      [
        'ports',
        ['NetworkSettings', 'Ports'],
        {
          t: 'entries',
          max: MAX_PROJECTED_ITEMS,
          truncation: 'ports',
          keyName: 'container',
          valueName: 'host',
          key: DOCKER_TEXT,
          value: {
            t: 'join',
            separator: ', ',
            item: {
              t: 'concat',
              separator: ':',
              parts: [
                [['HostIp'], DOCKER_TEXT],
                [['HostPort'], DOCKER_TEXT],
              ],
            },
          },
        },
      ],
      [
        'mounts',
        ['Mounts'],
        list(
          'mounts',
          object(
            ['type', ['Type'], DOCKER_TEXT],
            ['source', ['Source'], { t: 'protected', set: 'mounts', max: 4096 }],
            ['destination', ['Destination'], DOCKER_TEXT],
            ['mode', ['Mode'], DOCKER_TEXT],
            ['readOnly', ['RW'], { t: 'is', value: false }],
          ),
        ),
      ],
      [
        'environment',
        ['Config', 'Env'],
        list('environment', {
          t: 'assignment',
          separator: '=',
          nameMax: 4096,
          set: 'environment',
          max: 4096,
          flag: 'credential-shape',
        }),
      ],
      [
        'health',
        ['State', 'Health'],
        {
          t: 'optional',
          node: object(['status', ['Status'], DOCKER_TEXT], ['failingStreak', ['FailingStreak'], { t: 'number' }]),
        },
      ],
    ),
  },
};

/** Where an inspection of a container, an image or a volume names places on this machine. */
const HOST_PATHS = [
  ['Mounts', '*', 'Source'],
  ['HostConfig', 'Binds', '*'],
  ['HostConfig', 'Mounts', '*', 'Source'],
  ['GraphDriver', 'Data', '*'],
  ['NetworkSettings', 'SandboxKey'],
  ['Config', 'Labels', 'com.docker.compose.project.config_files'],
  ['Config', 'Labels', 'com.docker.compose.project.environment_file'],
  ['Config', 'Labels', 'com.docker.compose.project.working_dir'],
  ...['ResolvConfPath', 'HostnamePath', 'HostsPath', 'LogPath', 'Mountpoint'].map((name) => [name]),
];

/**
 * Builds the one tree behind both inspect projectors, so a place added to HOST_PATHS is covered in
 * both. The arguments are names of protected sets and must be among those the projector declares;
 * with null the text is replaced by a marker and belongs to no set.
 */
function inspection(environment: string | null, paths: string | null): ProjectorNode {
  // An entry of Env such as 'MODE=fast' is split at the first '=', so 'MODE' stays readable and
  // only what follows is protected. Host paths have no split: a bind like '/srv/app:/data:ro' is
  // protected as a whole, with the container's side of it.
  const protect: ProjectorProtectRule[] = [
    ...['Config', 'ContainerConfig'].map((holder) => ({ path: [holder, 'Env', '*'], set: environment, split: '=' })),
    ...HOST_PATHS.map((path) => ({ path, set: paths })),
  ];
  // docker prints an array even for a single name. Taking its first element makes that element the
  // copy's root, which is why the rules' paths begin at 'Config' or 'Mounts' and not at an index.
  return { t: 'first', node: { t: 'copy', protect, ...COPY_BOUNDS } };
}

/**
 * The keys of `protected` repeat the two names passed to `inspection`. There are no truncation
 * counters, since a copy node names none.
 */
export const DOCKER_INSPECT_PROJECTOR: PluginNativeProjector = {
  id: 'docker.inspect@1',
  format: 'json',
  protected: {
    environment: { class: 'environment-value', maxBytes: 32 * KIB },
    paths: { class: 'absolute-path', maxBytes: 32 * KIB },
  },
  truncations: [],
  root: inspection('environment', 'paths'),
};

/** For a text that leaves the view, where no ref can be shown. */
export const DOCKER_INSPECT_REDACTED_PROJECTOR: PluginNativeProjector = {
  id: 'docker.inspect-redacted@1',
  format: 'json',
  protected: {},
  truncations: [],
  root: inspection(null, null),
};

/** What decides how a shell is opened in a container. */
export const DOCKER_CONTAINER_SHELL_PROJECTOR: PluginNativeProjector = {
  id: 'docker.container-shell@1',
  format: 'json',
  protected: {},
  truncations: [],
  root: {
    t: 'first',
    node: object(
      ['running', ['State', 'Running'], { t: 'is', value: true }],
      ['platform', ['Platform'], DOCKER_TEXT],
      ['user', ['Config', 'User'], DOCKER_TEXT],
      ['workdir', ['Config', 'WorkingDir'], DOCKER_TEXT],
      ['shell', ['Config', 'Shell', 0], { t: 'optional', node: DOCKER_TEXT }],
    ),
  },
};

/** Of "docker context ls --format json". A context's endpoint is left out. */
export const DOCKER_CONTEXT_LIST_PROJECTOR: PluginNativeProjector = {
  id: 'docker.contexts@1',
  format: 'json-lines',
  protected: {},
  truncations: ['contexts'],
  root: list(
    'contexts',
    object(
      ['context', [], { t: 'entity', kind: 'context', displayName: ['Name'], hidden: [['name', ['Name']]] }],
      ['description', ['Description'], DOCKER_TEXT],
      ['current', ['Current'], { t: 'is', value: true }],
    ),
    MAX_ENTITIES,
  ),
};

/** Of "docker compose ls --format json". */
export const DOCKER_COMPOSE_LIST_PROJECTOR: PluginNativeProjector = {
  id: 'docker.compose-projects@1',
  format: 'json',
  protected: {},
  truncations: ['projects'],
  root: list(
    'projects',
    object(
      [
        'project',
        [],
        {
          t: 'entity',
          kind: 'compose-project',
          displayName: ['Name'],
          hidden: [
            ['name', ['Name']],
            ['configFiles', ['ConfigFiles']],
          ],
        },
      ],
      ['status', ['Status'], DOCKER_TEXT],
    ),
    MAX_ENTITIES,
  ),
};
