import type { Timer } from "#platform/clock.ts";
import type { Program } from "../program.ts";
import { isLayerCovered } from "./layers.tsx";

/** While the browser goes back, it tells screen readers of no field that has got the cursor. By then, it has told them. */
const cursorIsTold = 100;

/**
 * Each page has an entry in the browser's history, so that its way back leads from page to page. Escape leads the same
 * way.
 */
export function followBrowser(program: Program, isHidden = isLayerCovered): () => void {
  const depth = () => (history.state as { depth?: number } | null)?.depth ?? 0;
  /** Where the browser was last. */
  let entry = depth();
  // `history.go` is asynchronous, and until it is done `history.state` still names the old entry.
  let moving = false;
  /** Set while the entries of closed pages are still there. */
  let leaving: Timer | undefined;
  const match = () => {
    if (moving) return;
    const wanted = program.app.pages.depth;
    for (let at = depth(); at < wanted; at++) history.pushState({ depth: at + 1 }, "");
    entry = depth();
    if (depth() > wanted) leaving ??= program.platform.clock.after(cursorIsTold, leaveEntries);
  };
  const leaveEntries = () => {
    leaving = undefined;
    const steps = program.app.pages.depth - depth();
    moving = steps < 0;
    if (moving) history.go(steps);
  };
  const arrive = () => {
    // Whoever goes back while a closed page still has its entry leaves the page that they see.
    if (!moving) goBack(program, program.app.pages.depth + depth() - entry, isHidden);
    moving = false;
    match();
  };
  /** A step back would call off a reload that has just begun. */
  const stay = () => {
    leaving?.stop();
    leaving = undefined;
  };
  let endApp = program.app.listen(match);
  const endProgram = program.listen(() => {
    endApp();
    endApp = program.app.listen(match);
    match();
  });
  // A view that handles the key itself stops it from bubbling up to here.
  const leave = ({ altKey, ctrlKey, isComposing, key, metaKey, repeat, shiftKey }: KeyboardEvent) => {
    const isPlain = !altKey && !ctrlKey && !metaKey && !shiftKey;
    if (key === "Escape" && isPlain && !repeat && !isComposing)
      goBack(program, program.app.pages.depth - 1, isHidden);
  };
  window.addEventListener("beforeunload", stay);
  window.addEventListener("popstate", arrive);
  window.addEventListener("keydown", leave);
  match();
  return () => {
    stay();
    window.removeEventListener("beforeunload", stay);
    window.removeEventListener("keydown", leave);
    window.removeEventListener("popstate", arrive);
    endProgram();
    endApp();
  };
}

/** Closes pages from the top, down to this many; what lies under the lock stays, and so does a question that one of them asks. */
function goBack({ app }: Program, depth: number, isHidden: typeof isLayerCovered): void {
  const { pages } = app;
  for (let left = pages.depth - depth; left > 0 && pages.depth > depth; left--)
    if (!pages.top || isHidden(app, pages.top.layer) || !pages.back()) return;
}
