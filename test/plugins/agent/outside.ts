/** An outside agent, and the part of the sample's panel by which the person lets it in. */
import { Client } from '@modelcontextprotocol/sdk/client/index.js';
import { StreamableHTTPClientTransport } from '@modelcontextprotocol/sdk/client/streamableHttp.js';
import { panelOf, PATIENT, SamplePanel } from './panel.ts';

export async function connectAgent(port: number, token: string): Promise<Client> {
  const agent = new Client({ name: 'test', version: '1' });
  const requestInit = { headers: { authorization: `Bearer ${token}` } };
  const address = new URL(`http://127.0.0.1:${port}/mcp`);
  // The SDK's own types disagree under exact optional members.
  await agent.connect(new StreamableHTTPClientTransport(address, { requestInit }) as never);
  return agent;
}

export const textOf = (answer: unknown): string => (answer as { content: [{ text: string }] }).content[0].text;

export class AgentPanel extends SamplePanel {
  override open(): Promise<this> {
    return super.open('Start gateway');
  }

  async says(part: string, text: string, patience: { readonly timeout: number } = PATIENT): Promise<void> {
    const status = panelOf(this.page).getByRole('status', { name: part, exact: true });
    try {
      await status.filter({ hasText: new RegExp(RegExp.escape(text)) }).waitFor(patience);
    } catch {
      throw new Error(`"${part}" never said "${text}" but ${await status.textContent()}`);
    }
  }

  /** The token that the host puts on the clipboard. */
  async token(access: 'full' | 'read'): Promise<string> {
    await this.press(`Copy ${access} token`);
    await this.says('Gateway action', `Copy ${access} token: done`);
    return await this.page.evaluate<string>('vorn.clipboardReadText()');
  }
}
