/** Reduces an OpenAPI 3 or Swagger 2 description to what the preview shows. Whatever has the wrong form reads as empty. */
import { parse as parseYaml } from 'yaml';
import { isRecord } from '#contracts/shared/records/members.ts';
import {
  API_METHODS,
  type ApiMethod,
  type ApiModel,
  type ApiOperation,
  type ApiParameter,
  type ApiSchema,
} from './api-types.ts';

type Bag = Readonly<Record<string, unknown>>;

/**
 * These four readers turn a value of the wrong type into an empty one, so the code below can reach
 * into nested members without checking each level.
 */
const bag = (value: unknown): Bag => (isRecord(value) ? value : {});
const text = (value: unknown): string => (typeof value === 'string' ? value : '');
const list = (value: unknown): readonly unknown[] => (Array.isArray(value) ? value : []);
/**
 * Drops what isn't a string as well as empty strings: `[pets, 3, '']` gives only `pets`.
 */
const texts = (value: unknown): string[] => list(value).map(text).filter(Boolean);

/** Checking that keys are unique takes four times as long. Aliases are shared, not expanded, so any number is safe. */
const YAML_OPTIONS = { uniqueKeys: false, merge: true, maxAliasCount: -1, logLevel: 'error' } as const;

/** The top-level mapping, by whichever reader finds one; the file's name says which to try first. */
export function parseDocument(source: string, fileName: string): Bag | null {
  // Kept as functions, so that the second reader runs only if the first throws or finds something
  // other than a mapping.
  const readers: (() => unknown)[] = [() => JSON.parse(source), () => parseYaml(source, YAML_OPTIONS)];
  for (const read of /\.ya?ml$/i.test(fileName) ? readers.toReversed() : readers) {
    try {
      const document = read();
      if (isRecord(document)) return document;
    } catch {
      // A text that neither reads is no API description.
    }
  }
  return null;
}

/**
 * Null means that no mapping or no dialect was found. Past that point wrong members only leave
 * gaps in the model.
 */
export function parseApiSpec(source: string, fileName: string): ApiModel | null {
  const document = parseDocument(source, fileName);
  const dialect = document && dialectOf(document);
  if (!document || !dialect) return null;
  const groups = new Map<string, ApiOperation[]>();
  let operationCount = 0;
  for (const [path, value] of Object.entries(bag(document['paths']))) {
    const item = bag(value);
    const shared = parametersOf(item);
    // Goes by the presence of the key, so `get: null` is an operation with empty texts. The order
    // is that of `API_METHODS`, not that of the file.
    for (const method of API_METHODS.filter((key) => Object.hasOwn(item, key))) {
      const raw = bag(item[method]);
      const operation = operationOf(method, path, raw, shared);
      const tags = texts(raw['tags']);
      // The set keeps a repeated tag from listing the operation twice. An operation without tags
      // goes under the empty one.
      for (const tag of new Set(tags.length > 0 ? tags : [''])) {
        // `push` returns the new length, which is at least 1, so the group is created only when
        // `get` found none.
        if (!groups.get(tag)?.push(operation)) groups.set(tag, [operation]);
      }
      operationCount += 1;
    }
  }
  const info = bag(document['info']);
  // The sort is stable and compares only whether a tag is empty: the untagged group moves to the
  // end and the others keep the order in which they first appeared.
  return {
    title: text(info['title']) || fileName,
    version: text(info['version']),
    description: text(info['description']),
    dialect,
    servers: serversOf(document),
    groups: Array.from(groups, ([tag, operations]) => ({ tag, operations })).toSorted(
      (one, other) => Number(one.tag === '') - Number(other.tag === ''),
    ),
    schemas: schemasOf(document),
    operationCount,
  };
}

/**
 * Only a string counts as a version. An unquoted `swagger: 2.0` is read by YAML as a number, gives
 * an empty dialect and so no model.
 */
function dialectOf({ openapi, swagger }: Bag): string {
  if (text(openapi)) return `OpenAPI ${text(openapi)}`;
  return text(swagger) && `Swagger ${text(swagger)}`;
}

/**
 * Merges the path's parameters with the operation's own. The name alone decides, whatever the
 * location: an own `id` in the query hides a shared `id` in the path. Swagger 2 describes the body
 * as a parameter, which is taken out of the list and shown as the body instead.
 */
function operationOf(method: ApiMethod, path: string, raw: Bag, shared: readonly ApiParameter[]): ApiOperation {
  const own = parametersOf(raw);
  const ownNames = new Set(own.map(({ name }) => name));
  const inherited = shared.filter(({ name }) => !ownNames.has(name));
  const isBody = ({ location }: ApiParameter): boolean => location === 'body';
  const bodyParameter = own.find(isBody) ?? inherited.find(isBody);
  const body = bag(raw['requestBody']);
  const bodyTypes = Object.keys(bag(body['content']));
  return {
    method,
    path,
    summary: text(raw['summary']),
    description: text(raw['description']),
    deprecated: raw['deprecated'] === true,
    parameters: [...inherited, ...own].filter((parameter) => !isBody(parameter)),
    bodyTypes: bodyTypes.length === 0 && bodyParameter ? ['application/json'] : bodyTypes,
    bodyRequired: body['required'] === true || bodyParameter?.required === true,
    responses: Object.entries(bag(raw['responses'])).map(([status, response]) => {
      // Types come only from `content`, so a response that has just a `schema` lists none.
      const { description, content } = bag(response);
      return { status, description: text(description), types: Object.keys(bag(content)) };
    }),
  };
}

function parametersOf({ parameters }: Bag): ApiParameter[] {
  // An undefined parameter becomes an empty list, which `flatMap` drops.
  return list(parameters).flatMap((raw) => parameterOf(bag(raw)) ?? []);
}

function parameterOf(raw: Bag): ApiParameter | undefined {
  const name = text(raw['name']);
  // A parameter that is only a `$ref` has no name of its own and is left out, as references are
  // not resolved.
  if (!name) return undefined;
  const schema = bag(raw['schema']);
  // The type is the schema's, else the parameter's own, else the end of the reference:
  // `#/definitions/Key` gives `Key`. Splitting always yields at least one piece, so `at(-1)` is
  // never undefined.
  return {
    name,
    location: text(raw['in']) || 'query',
    required: raw['required'] === true,
    type: text(schema['type']) || text(raw['type']) || text(schema['$ref']).split('/').at(-1)!,
    description: text(raw['description']),
  };
}

function serversOf({ servers, host, schemes, basePath }: Bag): string[] {
  const urls = texts(list(servers).map((server) => bag(server)['url']));
  if (urls.length > 0 || !text(host)) return urls;
  const named = texts(schemes);
  return (named.length > 0 ? named : ['https']).map((scheme) => `${scheme}://${text(host)}${text(basePath)}`);
}

function schemasOf({ definitions, components }: Bag): ApiSchema[] {
  const older = Object.entries(bag(definitions));
  // `definitions` wins if it has entries, otherwise `components.schemas` is read. A schema with
  // properties but no type is shown as an object.
  return (older.length > 0 ? older : Object.entries(bag(bag(components)['schemas']))).map(([name, value]) => {
    const { type, properties } = bag(value);
    return {
      name,
      type: text(type) || (properties === undefined ? '' : 'object'),
      properties: Object.keys(bag(properties)),
    };
  });
}
