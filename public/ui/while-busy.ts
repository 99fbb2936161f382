/**
 * Does what a button was pressed for. Until that has ended the button says so, with other words where they are given, and
 * takes no further press, which gets undefined. It is not disabled: that would take the focus away from it.
 */
export async function whileBusy<Result>(
  button: HTMLElement,
  act: () => Promise<Result>,
  words?: string,
): Promise<Result | undefined> {
  if (button.ariaBusy === "true") return undefined;
  const content = [...button.childNodes];
  button.ariaBusy = "true";
  if (words) button.replaceChildren(words);
  try {
    return await act();
  } finally {
    button.ariaBusy = null;
    if (words) button.replaceChildren(...content);
  }
}
