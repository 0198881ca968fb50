import { join } from 'node:path';
import * as received from '../src/contracts/shared/channels/received.ts';
import { isChannel } from '../src/contracts/shared/channels/channel.ts';
import { familiesOf } from '../src/contracts/shared/channels/rows.ts';

const NAMESPACE = 'bridge-table';
const functionNames = new Map(Object.entries(received).map(([name, own]) => [own, name]));

/** A family as the text of a script. Of the checks, which only the host runs, the bridge needs no more than the number. */
function writeFamily(family) {
  const entries = Object.entries(family).map(([member, entry]) => {
    const text = isChannel(entry) ? writeChannel(entry) : writeFamily(entry);
    return `${JSON.stringify(member)}:${text}`;
  });
  return `{${entries.join()}}`;
}

/** Only what the bridge reads, and of that nothing that says what is usual. */
function writeChannel({ sort, name, checks, bulk, sends, filter, checkAnswer }) {
  const members = [
    `sort:${JSON.stringify(sort)},name:${JSON.stringify(name)}`,
    ...(checks ? [`checks:unchecked(${checks.length})`] : []),
    ...(bulk ? ['bulk:true'] : []),
    ...(sends && sends !== 'declared' ? [`sends:${JSON.stringify(sends)}`] : []),
    ...Object.entries({ filter, checkAnswer }).flatMap(([member, own]) => {
      if (own && !functionNames.has(own)) throw new Error(`The ${member} of "${name}" belongs in channels/received.ts`);
      return own ? [`${member}:received.${functionNames.get(own)}`] : [];
    }),
  ];
  return `{${members.join()}}`;
}

/**
 * Gives the bridge the bare shape of the channel table. It runs before every document of a window, and the table with
 * all its checks and the interface's texts is over ten times as much script.
 */
export function bareChannelTable(sources) {
  const channels = join(sources, 'contracts/shared/channels');
  return {
    name: NAMESPACE,
    setup(build) {
      build.onResolve({ filter: /\/channels\/rows\.ts$/ }, () => ({ path: 'rows', namespace: NAMESPACE }));
      build.onLoad({ filter: /./, namespace: NAMESPACE }, () => ({
        contents: `
          import * as received from './received.ts';
          const unchecked = (length) => Array(length).fill(null);
          const families = [${familiesOf(false).map(writeFamily).join()}];
          const ofAutomation = [${familiesOf(true).slice(familiesOf(false).length).map(writeFamily).join()}];
          export const familiesOf = (automation) => (automation ? [...families, ...ofAutomation] : families);
        `,
        resolveDir: channels,
      }));
      // It shows no text: whoever words a refusal for a person runs elsewhere.
      build.onLoad({ filter: /\/i18n\/texts\.ts$/ }, () => ({ contents: 'export const textsOf = () => null;' }));
    },
  };
}
