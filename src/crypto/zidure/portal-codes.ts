/** The codes by which a browser signs in to the portal. `origins` are the portal's; the first is the usual one. */
export const portalCodes = { portalCodeOf, portalCodeShown, portalOriginOf };

/** Reads a code as people type it, or the portal's link that has it. */
function portalCodeOf(typed: string, origins: readonly string[]): string | undefined {
  const text = typed.trim();
  const link = text.includes("://") ? portalLink(text, origins) : undefined;
  if (text.includes("://") && !link) return undefined;
  const candidate = link ? /(?:^#|&)c=([A-Za-z2-7 -]{12,20})(?:&|$)/.exec(link.hash)?.[1] : text;
  const code = candidate?.replace(/[\s-]/g, "").toUpperCase() ?? "";
  return /^[A-Z2-7]{12}$/.test(code) ? code : undefined;
}

/** "ABCD-EFGH-2345" */
function portalCodeShown(code: string): string {
  return code.length === 12 ? code.replace(/.{4}(?=.)/g, "$&-") : code;
}

function portalOriginOf(typed: string, origins: readonly string[]): string | undefined {
  return portalLink(typed.trim(), origins)?.origin ?? origins[0];
}

function portalLink(text: string, origins: readonly string[]): URL | undefined {
  const link = URL.canParse(text) ? new URL(text) : undefined;
  // A URL drops the usual port, and nobody's link to the portal has one.
  return link && origins.includes(link.origin) && !/^[a-z]+:\/\/[^/?#]*:\d/i.test(text) ? link : undefined;
}
