/** A model that answers every question with 2,000 words over 10 s, in a process of its own. Writes its address. */
import { startModelServer } from '#test/agents/model-server.ts';

const ANSWERS = 100;
const text = Array.from({ length: 2000 }, (_, index) => `word${index} `);

const { url } = await startModelServer(...Array.from({ length: ANSWERS }, () => ({ text, pauseMs: 5 })));
console.log(url);
