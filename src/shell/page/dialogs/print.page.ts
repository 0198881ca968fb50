// Takes the pictures of the pages, then the job's title, and has the browser ask how to print them.

declare const shellDialog: {
  send(value: unknown): void;
  onMessage: (value: { readonly png: string } | { readonly title: string }) => void;
};

const loads: Promise<unknown>[] = [];
// An Escape would stop the pictures' load, and nothing would ever be printed.
addEventListener('keydown', (event) => event.preventDefault());

shellDialog.onMessage = (value) => {
  if ('png' in value) {
    const picture = document.body.appendChild(new Image());
    loads.push(new Promise((resolve) => (picture.onload = picture.onerror = resolve)));
    picture.src = `data:image/png;base64,${value.png}`;
    return;
  }
  document.title = value.title;
  // A timer runs only once the dialog has closed.
  addEventListener('afterprint', () => setTimeout(() => shellDialog.send('closed')));
  void Promise.all(loads).then(() => setTimeout(print));
};
