/**
 * Tells which parts of two capture keys differ, as a frozen record of booleans. Each key is JSON
 * nested in JSON, and decode opens it layer by layer through listIn, which demands an exact length
 * and a passing test for each member. Anything else throws, and the exported function then falls
 * back to the one fact that its caller supplied.
 */
function listIn(text: unknown, ...members: readonly ((value: unknown) => boolean)[]): unknown[] {
  const list: unknown = typeof text === 'string' ? JSON.parse(text) : text;
  if (Array.isArray(list) && list.length === members.length && members.every((is, at) => is(list[at]))) return list;
  throw new SyntaxError('not a capture key');
}

const isText = (value: unknown): boolean => typeof value === 'string';
const isFlag = (row: unknown): boolean =>
  Array.isArray(row) && row.length === 2 && isText(row[0]) && typeof row[1] === 'boolean';

/**
 * The layers are [managerKey, tag], then [listingKey, revision], then [generation, workspace,
 * flags]. The shape must match what the contexts and the manager's key function write.
 */
function decode(captureKey: string) {
  const [managerKey, tag] = listIn(captureKey, isText, isText);
  const [listingKey, revision] = listIn(managerKey, isText, Number.isSafeInteger);
  const [generation, workspace, flags] = listIn(
    listingKey,
    Number.isSafeInteger,
    (value) => value === null || isText(value),
    (value) => Array.isArray(value) && value.every(isFlag),
  );
  // Flags are turned back into text so that === compares their content and order, not array
  // identity.
  return { tag, revision, generation, workspace, flags: JSON.stringify(flags) };
}

/** Which part of a capture key moved. It names no workspace and no plugin, so it may be logged. */
export function pluginDeclarationFenceCause(
  captured: string,
  current: string,
  contextIdentityEqual: boolean,
): Readonly<Record<string, boolean>> {
  try {
    const before = decode(captured);
    const now = decode(current);
    return Object.freeze({
      contextIdentityEqual,
      contextTagEqual: before.tag === now.tag,
      installationGenerationEqual: before.generation === now.generation,
      workspaceEqual: before.workspace === now.workspace,
      enabledFlagsEqual: before.flags === now.flags,
      enabledRevisionEqual: before.revision === now.revision,
    });
  } catch {
    return Object.freeze({ contextIdentityEqual });
  }
}
