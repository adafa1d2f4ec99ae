/** The address of a public profile. */
export interface VelmuraProfileLink {
  /** Without its "@". */
  readonly handle: string;
  /** The mark of its avatar. */
  readonly avatar?: string | undefined;
}

const handleForm = /^[a-z0-9_]{3,24}$/;
const markForm = /^[\w.:-]{1,40}$/;

/** `host` is the website of the build. */
export const VelmuraProfileLink = { toWebUri, tryParse };

function toWebUri({ avatar, handle }: VelmuraProfileLink, host: string, { withAvatar = false } = {}): string {
  const mark = withAvatar && avatar ? `&a=${encodeURIComponent(avatar)}` : "";
  return `https://${host}/p?h=${encodeURIComponent(handle)}${mark}`;
}

/** Reads the web form, and "velmura://post". With "e" or "p" in its query, a link is that of a post. */
function tryParse(text: string, host: string): VelmuraProfileLink | undefined {
  const query = publicLinkQuery(text, host);
  const handle = query?.get("h") ?? "";
  const mark = query?.get("a") ?? "";
  if (query?.has("e") || query?.has("p") || !handleForm.test(handle)) return undefined;
  return { handle, avatar: markForm.test(mark) ? mark : undefined };
}

/** The query of a link to a profile or a post; nothing for a link to anything else. */
export function publicLinkQuery(text: string, host: string): URLSearchParams | undefined {
  if (!URL.canParse(text.trim())) return undefined;
  const { hostname, pathname, protocol, searchParams } = new URL(text.trim());
  const isAppForm = protocol === "velmura:" && hostname === "post";
  const isWebForm = protocol === "https:" && hostname === host && pathname === "/p";
  return isAppForm || isWebForm ? searchParams : undefined;
}
