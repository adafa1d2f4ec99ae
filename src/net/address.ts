/**
 * Builds a path whose ids come from outside, each as one segment that can't lead elsewhere:
 * pathOf`/api/devices/${id}/requests`. Queries are written with `URLSearchParams`.
 */
export function pathOf(fixed: TemplateStringsArray, ...ids: (string | number)[]): string {
  return fixed.reduce((path, text, index) => path + segment(String(ids[index - 1])) + text);
}

function segment(id: string): string {
  if (id === "" || id === "." || id === "..") throw new Error("an id that can't be part of a path");
  return encodeURIComponent(id);
}

/** Whether a URL's host is this computer. */
export function isThisComputer(host: string): boolean {
  return host === "localhost" || host === "[::1]" || /^127(\.\d+){3}$/.test(host);
}
