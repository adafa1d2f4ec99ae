/** Handles are stored in lower case; the product's own name is written large. */
export function displayHandle(handle: string): string {
  return handle.replace(/^velmura:/, "Velmura:");
}
