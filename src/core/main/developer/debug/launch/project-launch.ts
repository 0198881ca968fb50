/*
 * Replaces a source file named in a launch with what was built from it, once the adapter has been
 * chosen. C# and native sources are looked up as a compiled target through a table keyed by
 * adapter; Java gets its main class and paths from metadata and must turn out to be compiled. A
 * request other than a launch passes through unchanged. Where no target is found, the start fails
 * with a message that says what to build or configure.
 */
import { resolve } from 'node:path';
import type { DebugLaunchConfiguration } from '#contracts/shared/debug/records.ts';
import type { CompiledTarget } from '../contract.ts';
import type { JavaDebugMetadata, JavaMainClass } from '../../../language-services/java-debug.ts';
import { extensionOf } from './adapter-choice.ts';

export const NATIVE_SOURCE_EXTENSIONS: readonly string[] = ['c', 'cc', 'cpp', 'cxx', 'h', 'hpp'];

const BUILT_PROGRAMS = new Map([
  [
    'netcoredbg',
    {
      sources: ['cs'],
      type: 'coreclr',
      missing:
        'Build the executable .NET project first, then set program to its DLL in launch.json when the built target is missing or ambiguous.',
    },
  ],
  [
    'codelldb',
    {
      sources: NATIVE_SOURCE_EXTENSIONS,
      type: 'lldb',
      missing:
        'Build the CMake executable first, then set program to its binary in launch.json when the built target is missing or ambiguous.',
    },
  ],
]);

export interface ProjectLaunchPorts {
  /** Throws when the start is no longer wanted. */
  current(): void;
  authorize(path: string): string;
  compiledTarget(root: string, source: string): CompiledTarget | null;
  javaMetadata(source: string | undefined, requested: JavaMainClass | undefined): Promise<JavaDebugMetadata>;
  javaCompiled(mainClass: string, classPaths: readonly string[], modulePaths: readonly string[]): boolean;
}

/** Where a launch names a source file of a compiled language, puts what was built from it in its place. */
export async function prepareDebugProjectLaunch(
  adapterId: string,
  configuration: DebugLaunchConfiguration,
  root: string,
  ports: ProjectLaunchPorts,
): Promise<DebugLaunchConfiguration> {
  if (configuration.request !== 'launch') return configuration;
  ports.current();
  const extension = extensionOf(configuration.program);
  const built = BUILT_PROGRAMS.get(adapterId);
  if (built?.sources.includes(extension)) {
    // With root /w, the program src/a.cs is looked up as /w/src/a.cs; an absolute program ignores
    // the root.
    const target = ports.compiledTarget(root, ports.authorize(resolve(root, String(configuration.program))));
    if (!target) throw new Error(built.missing);
    ports.current();
    const type = configuration.type || built.type;
    // The target's cwd replaces the configured one. Its program is authorized separately, since it
    // comes from the lookup and not from the path checked above.
    return { ...configuration, type, program: ports.authorize(target.program), cwd: target.cwd };
  }
  if (adapterId === 'netcoredbg' && ['fs', 'vb'].includes(extension)) {
    throw new Error(
      'Build the .NET project first and set program to its DLL in launch.json; automatic source-target resolution supports C# projects.',
    );
  }
  return adapterId === 'java-debug' ? await prepareJavaLaunch(configuration, root, ports) : configuration;
}

/**
 * Takes program out of the configuration, so the result names a main class and no source path.
 */
async function prepareJavaLaunch(
  { program, ...configuration }: DebugLaunchConfiguration,
  root: string,
  ports: ProjectLaunchPorts,
): Promise<DebugLaunchConfiguration> {
  const { mainClass, projectName, classPaths } = configuration;
  const requested =
    typeof mainClass === 'string' ? { mainClass, ...(typeof projectName === 'string' && { projectName }) } : undefined;
  if (!requested && ['kt', 'kts'].includes(extensionOf(program))) {
    throw new Error(
      'Configure the compiled Kotlin mainClass/classPaths in launch.json; JDTLS automatic main-class discovery supports Java sources.',
    );
  }
  // A main class with class paths is enough by itself: no metadata is fetched and no compiled
  // class is looked for. An empty list doesn't count.
  if (requested && Array.isArray(classPaths) && classPaths.length > 0) return { ...configuration, type: 'java' };

  const source = typeof program === 'string' ? ports.authorize(resolve(root, program)) : undefined;
  const metadata = await ports.javaMetadata(source, requested);
  // The start may have been given up during the wait for metadata.
  ports.current();
  if (!ports.javaCompiled(metadata.mainClass, metadata.classPaths, metadata.modulePaths)) {
    throw new Error(
      'Build the Java project first, or configure mainClass/classPaths in launch.json for an existing compiled target.',
    );
  }
  // Metadata is spread late, so its main class and paths win over the configured ones.
  return { ...configuration, ...metadata, type: 'java' };
}
