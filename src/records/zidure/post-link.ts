import { publicLinkQuery } from "./profile-link.ts";

/** The address of one public post, or of a post of a community. */
export interface VelmuraPostLink {
  readonly echoId: string;
  readonly postId: string;
  readonly video: boolean;
  readonly community: boolean;
}

const idForm = /^[\w-]{16,32}$/;

/** `host` is the website of the build. */
export const VelmuraPostLink = { toWebUri, tryParse };

function toWebUri({ community, echoId, postId, video }: VelmuraPostLink, host: string): string {
  const ids = `e=${encodeURIComponent(echoId)}&p=${encodeURIComponent(postId)}`;
  return `https://${host}/p?${ids}${video ? "&k=v" : ""}${community ? "&c=1" : ""}`;
}

/** Reads the web form, and "velmura://post". */
function tryParse(text: string, host: string): VelmuraPostLink | undefined {
  const query = publicLinkQuery(text, host);
  const echoId = query?.get("e") ?? "";
  const postId = query?.get("p") ?? "";
  if (!query || !idForm.test(echoId) || !idForm.test(postId)) return undefined;
  return { echoId, postId, video: query.get("k") === "v", community: query.get("c") === "1" };
}
