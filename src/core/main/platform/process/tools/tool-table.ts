/** One way to install a tool: a command of a package manager that must be present. */
export interface InstallRecipe {
  readonly manager: string;
  readonly command: string;
}

export interface Tool {
  readonly id: string;
  /** The name shown to the person. */
  readonly name: string;
  /** The program to look for. */
  readonly binary: string;
  readonly docs: string;
  /** For each platform the recipes, the preferred first. */
  readonly install: Partial<Record<NodeJS.Platform, readonly InstallRecipe[]>>;
}

/** The package's name with each manager; a manager without one doesn't have the tool. */
interface PackageNames {
  readonly brew?: string;
  readonly apt?: string;
  readonly dnf?: string;
  readonly pacman?: string;
  readonly winget?: string;
}

function recipes(names: PackageNames): Tool['install'] {
  const recipe = (manager: keyof PackageNames, before: string, after = ''): readonly InstallRecipe[] =>
    names[manager] === undefined ? [] : [{ manager, command: `${before} ${names[manager]}${after}` }];
  return {
    darwin: recipe('brew', 'brew install'),
    linux: [
      ...recipe('apt', 'sudo apt install'),
      ...recipe('dnf', 'sudo dnf install'),
      ...recipe('pacman', 'sudo pacman -S'),
      ...recipe('brew', 'brew install'),
    ],
    win32: recipe('winget', 'winget install --exact --id'),
  };
}

const git = recipes({ brew: 'git', apt: 'git', dnf: 'git', pacman: 'git', winget: 'Git.Git' });

/** The developer tools that the workbench offers to install. */
export const TOOLS: readonly Tool[] = [
  {
    id: 'git',
    name: 'Git',
    binary: 'git',
    docs: 'https://git-scm.com/downloads',
    install: { ...git, darwin: [{ manager: 'xcode', command: 'xcode-select --install' }, ...(git.darwin ?? [])] },
  },
  {
    id: 'node',
    name: 'Node.js',
    binary: 'node',
    docs: 'https://nodejs.org/en/download',
    install: recipes({
      brew: 'node',
      apt: 'nodejs npm',
      dnf: 'nodejs',
      pacman: 'nodejs npm',
      winget: 'OpenJS.NodeJS.LTS',
    }),
  },
  {
    id: 'python',
    name: 'Python',
    binary: process.platform === 'win32' ? 'python' : 'python3',
    docs: 'https://www.python.org/downloads/',
    install: recipes({
      brew: 'python',
      apt: 'python3 python3-venv',
      dnf: 'python3',
      pacman: 'python',
      winget: 'Python.Python.3.13',
    }),
  },
  {
    id: 'go',
    name: 'Go',
    binary: 'go',
    docs: 'https://go.dev/doc/install',
    install: recipes({ brew: 'go', apt: 'golang-go', dnf: 'golang', pacman: 'go', winget: 'GoLang.Go' }),
  },
  {
    id: 'rust',
    name: 'Rust',
    binary: 'cargo',
    docs: 'https://www.rust-lang.org/tools/install',
    install: recipes({ brew: 'rust', apt: 'cargo', dnf: 'cargo', pacman: 'rust', winget: 'Rustlang.Rustup' }),
  },
  {
    id: 'docker',
    name: 'Docker',
    binary: 'docker',
    docs: 'https://docs.docker.com/get-started/get-docker/',
    install: recipes({ apt: 'docker.io', pacman: 'docker', winget: 'Docker.DockerDesktop' }),
  },
];

export function toolById(id: string): Tool | undefined {
  return TOOLS.find((tool) => tool.id === id);
}

export function installRecipeFor(
  tool: Tool,
  platform: NodeJS.Platform,
  managers: readonly string[],
): InstallRecipe | undefined {
  return tool.install[platform]?.find(({ manager }) => managers.includes(manager));
}

/** Every manager that a recipe of the platform names, in the order of the table. */
export function managersUsedOn(platform: NodeJS.Platform): readonly string[] {
  return [...new Set(TOOLS.flatMap((tool) => tool.install[platform] ?? []).map(({ manager }) => manager))];
}
