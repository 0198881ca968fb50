import { expect, test } from 'vitest';
import { MAX_WORKSPACE_ROOTS } from './limits.ts';
import { folderSpellingFor, workspaceIdentifier } from './workspace-identifier.ts';
import { canonicalWorkspacePath } from './workspace-path.ts';
import { canonicalWorkspaceRoots, selectRootForPath } from './workspace-roots.ts';

const windows = String.raw;

test.each([
  ['C:/Work/Src', windows`c:\work\src`],
  [windows`C:\Work\\Src\.\x\..\ `.trimEnd(), windows`c:\work\src`],
  [windows`c:\..\..` + '\\', 'c:\\'],
  [windows`\\?\C:\Work`, windows`c:\work`],
  [windows`\\?\UNC\Server\Share\Dir`, windows`\\server\share\dir`],
  [windows`\\Server\Share`, '\\\\server\\share\\'],
])('%s is the Windows folder %s', (written, canonical) => {
  expect(canonicalWorkspacePath(written, 'win32')).toBe(canonical);
  expect(canonicalWorkspacePath(canonical, 'win32')).toBe(canonical);
});

test.each([
  [windows`\\?\Volume{1}\x`, 'workspace path uses an unsupported Windows device namespace'],
  [windows`\\server`, 'workspace UNC path must include server and share'],
  [windows`work\src`, 'workspace path must be absolute for the selected platform'],
])('%s is refused', (written, message) => {
  expect(() => canonicalWorkspacePath(written, 'win32')).toThrow(new TypeError(message));
});

test('a folder counts once, as it was first written', () => {
  expect(canonicalWorkspaceRoots(['', 7, 'relative', 'C:\\Repo', 'c:/repo', 'D:\\'], 'win32')).toEqual([
    { path: 'C:\\Repo', id: 'c:\\repo' },
    { path: 'D:\\', id: 'd:\\' },
  ]);
  const many = Array.from({ length: MAX_WORKSPACE_ROOTS + 5 }, (_, index) => `/r${index}`);
  expect(canonicalWorkspaceRoots(many, 'linux')).toHaveLength(MAX_WORKSPACE_ROOTS);
});

test('a path belongs to the innermost folder that holds it', () => {
  const select = (path: unknown): unknown => {
    const selection = selectRootForPath(['/a', '/a/b/', 'x'], path, 'linux');
    return selection.state === 'selected' ? selection.root.path : selection.state;
  };
  expect(['/a/b/c.txt', '/a/bc', '/a/b/../x', '/a/b', '/z', 'a/b', null].map(select)).toEqual([
    '/a/b/',
    '/a',
    '/a',
    '/a/b/',
    'none',
    'none',
    'none',
  ]);
});

test('an identifier finds the folder again, as the window writes it', () => {
  const workspaceId = workspaceIdentifier('c:/repo/', 'win32');
  expect(workspaceId).toMatch(/^workspace:[0-9a-f]{64}$/);
  expect(folderSpellingFor({ workspaceId }, ['relative', 'D:\\', 'C:\\Repo'], 'win32')).toBe('C:\\Repo');
  expect(folderSpellingFor({ workspaceId }, ['D:\\'], 'win32')).toBeNull();
  expect(folderSpellingFor({}, ['C:\\Repo'], 'win32')).toBeNull();
});
