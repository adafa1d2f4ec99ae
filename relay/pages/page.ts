/** An element of the page by its id. */
export function byId<E extends HTMLElement = HTMLElement>(id: string): E {
  const element = document.getElementById(id);
  if (!element) throw new Error(`the page has no "${id}"`);
  return element as E;
}

type Facts = { readonly className?: string; readonly ariaLabel?: string; readonly onclick?: () => void };

/** A new element. What stands in it is only ever text, whoever wrote it. */
export function made(tag: string, facts: Facts, ...inside: (Node | string)[]): HTMLElement {
  const element = Object.assign(document.createElement(tag), facts);
  element.append(...inside);
  return element;
}

/** In the reader's own way. */
export function timeOf(time: number): string {
  return new Date(time).toLocaleString([], { dateStyle: "medium", timeStyle: "short" });
}

/** Tells what went wrong, or that all is well again. */
export function tell(notice = ""): void {
  const place = byId("notice");
  if (place.textContent !== notice) place.textContent = notice;
}

/** Runs what a button or form starts. The form can't be sent twice meanwhile, and a failure is told. */
export async function attempt(
  buttons: Iterable<HTMLButtonElement>,
  work: () => Promise<void>,
): Promise<void> {
  const busy = [...buttons];
  for (const button of busy) button.disabled = true;
  try {
    await work();
    tell();
  } catch (error) {
    tell(error instanceof Error ? error.message : String(error));
  } finally {
    for (const button of busy) button.disabled = false;
  }
}

export function onSubmit(form: HTMLFormElement, work: (fields: FormData) => Promise<void>): void {
  form.addEventListener("submit", (event) => {
    event.preventDefault();
    const fields = new FormData(form);
    void attempt(form.querySelectorAll("button"), () => work(fields));
  });
}
