/** Variables of a child process, or of this one. */
export type Environment = Readonly<Record<string, string | undefined>>;

/** Reads a variable by the platform's rule: Windows ignores the case of its name. */
export function environmentValue(
  environment: Environment,
  name: string,
  platform: NodeJS.Platform = process.platform,
): string | undefined {
  const exact = environment[name];
  if (exact !== undefined || platform !== 'win32') return exact;
  const upper = name.toUpperCase();
  const key = Object.keys(environment).find((each) => each.toUpperCase() === upper);
  return key === undefined ? undefined : environment[key];
}

/** A program of the Windows system directory, which no search path can replace by another one. */
export function windowsSystemProgram(name: string, environment: Environment = process.env): string {
  const root = environmentValue(environment, 'SystemRoot', 'win32') ?? String.raw`C:\Windows`;
  return `${root}\\System32\\${name}`;
}
