/** From a declared template and a caller's values to a command line. No value can add an argument or an option. */
import { ownRow } from '../../contracts/own.ts';
import { isRecord } from '../../workers/argument-primitives/primitives.ts';
import { isListParameter, paramValueList, paramValueToken, type PluginLaunchParameter } from './parameters.ts';
import { PLUGIN_LAUNCH_LIMITS, type PluginLaunchSegment, type PluginLaunchSource } from './vocabulary.ts';

export interface PluginLaunchTemplate {
  readonly id: string;
  readonly executableId: string;
  readonly argv: readonly PluginLaunchSegment[];
  readonly params: readonly PluginLaunchParameter[];
}

export interface PluginLaunchRefusal {
  readonly ok: false;
  readonly code:
    | 'launch_params_invalid'
    | 'launch_param_unknown'
    | 'launch_param_missing'
    | 'launch_param_out_of_domain'
    | 'launch_template_invalid'
    | 'launch_argv_too_long';
  readonly parameter: string | null;
  readonly field?: 'argv';
}

export function launchRefusal(code: PluginLaunchRefusal['code'], parameter: string | null = null): PluginLaunchRefusal {
  return Object.freeze({ ok: false, code, parameter });
}

/** A parameter with the arguments that its value spells; none for an optional one that was left out. */
interface Spelled {
  readonly param: PluginLaunchParameter;
  readonly tokens: readonly string[] | null;
}

/** The arguments after the tool's `argvPrefix`. A null value counts as not given. */
export function buildPluginLaunchArgv(
  template: PluginLaunchTemplate,
  params: unknown,
): { readonly ok: true; readonly argv: readonly string[] } | PluginLaunchRefusal {
  if (!isRecord(params)) return launchRefusal('launch_params_invalid');
  const unknown = Object.keys(params).find((name) => !template.params.some((param) => param.name === name));
  if (unknown !== undefined) return launchRefusal('launch_param_unknown', unknown);
  const spelled = new Map<string, Spelled>();
  for (const param of template.params) {
    const value = ownRow(params, param.name) ?? null;
    if (value === null && param.optional !== true) return launchRefusal('launch_param_missing', param.name);
    const tokens = value === null ? null : tokensOf(param, value);
    if (value !== null && tokens === null) return launchRefusal('launch_param_out_of_domain', param.name);
    spelled.set(param.name, { param, tokens });
  }

  const argv: string[] = [];
  let optionsEnded = false;
  for (const segment of template.argv) {
    const parts = ('join' in segment ? segment.join : [segment]).map((part) => partOf(part, spelled));
    if (!parts.every((part) => part !== undefined))
      return Object.freeze({ ...launchRefusal('launch_template_invalid'), field: 'argv' });
    // Half an argument would mean something else: one whose optional part is missing is left out whole.
    if (parts.some(({ tokens }) => tokens === null)) continue;
    const leading = parts.find(({ tokens }) => tokens?.some(Boolean));
    if (!optionsEnded && leading?.param && readsAsOption(leading.param, leading.tokens))
      return launchRefusal('launch_param_out_of_domain', leading.param.name);
    const tokens = parts.flatMap((part) => part.tokens ?? []);
    argv.push(...('join' in segment ? [tokens.join('')] : tokens));
    optionsEnded ||= 'literal' in segment && segment.literal === '--';
  }
  if (argv.length > PLUGIN_LAUNCH_LIMITS.argvTokens)
    return Object.freeze({ ...launchRefusal('launch_argv_too_long'), field: 'argv' });
  return Object.freeze({ ok: true, argv: Object.freeze(argv) });
}

function tokensOf(param: PluginLaunchParameter, value: unknown): string[] | null {
  if (isListParameter(param)) return paramValueList(param, value);
  const token = paramValueToken(param, value);
  if (token === null) return null;
  return param.type === 'boolean' && token === '' ? [] : [token];
}

function partOf(
  part: PluginLaunchSource,
  spelled: ReadonlyMap<string, Spelled>,
): { readonly param?: PluginLaunchParameter; readonly tokens: Spelled['tokens'] } | undefined {
  return 'literal' in part ? { tokens: [part.literal] } : spelled.get(part.param);
}

/** A file may well be called "--output=x", and a program that has not seen "--" would obey it. */
function readsAsOption({ type }: PluginLaunchParameter, tokens: Spelled['tokens']): boolean {
  return (
    (type === 'relative-path' || type === 'relative-path-list') && (tokens ?? []).some((token) => token.startsWith('-'))
  );
}
