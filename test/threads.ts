/** Many native modules load only once in a process: the second test file that needs one would fail. */
process.dlopen = (_module, file) => {
  throw new Error(`${file} needs a process of its own, so its tests can't run in threads: name it .process.test.ts`);
};
