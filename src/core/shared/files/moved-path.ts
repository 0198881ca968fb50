/** Where a file is after the folder that held it, or itself, was renamed. */
export function retargetPath(filePath: string, oldPath: string, newPath: string): string {
  const suffix = withSlashes(filePath).slice(withoutEnd(withSlashes(oldPath)).length);
  const moved = withoutEnd(newPath) + suffix;
  return newPath.includes('\\') ? moved.replaceAll('/', '\\') : moved;
}

function withSlashes(path: string): string {
  return path.replaceAll('\\', '/');
}

function withoutEnd(path: string): string {
  return path.replace(/[\\/]+$/, '');
}
