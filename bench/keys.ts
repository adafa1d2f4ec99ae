/** Runs in the page. Gives what ends it, and tells how long each key took until its frame was drawn. */
export function timeKeys(): () => number[] {
  const keys: number[] = [];
  const time = ({ timeStamp }: Event) =>
    requestAnimationFrame(() => setTimeout(() => keys.push(performance.now() - timeStamp)));
  document.addEventListener("keydown", time);
  return () => {
    document.removeEventListener("keydown", time);
    return keys;
  };
}
