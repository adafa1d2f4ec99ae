/*
 * Fetches a page, reads its head, and makes a small preview with title, description and perhaps a
 * thumbnail. `fetch` opens a client for this one preview and sets the time for the whole; `#look`
 * puts the parts together. Page and picture both go through `#get`, which follows redirects and
 * applies the limits of a `Wanted`. A failure with the picture costs only the picture, while one
 * with the page leaves no preview.
 */
import { concatBytes } from "#crypto/primitives/primitives.ts";
import { type HttpAnswer, type HttpRequest, type Platform, PlatformError } from "#platform/platform.ts";
import { clip, type LinkPreview, maxPreviewImage } from "#records/cards/link-preview.ts";
import { admitPicture, type Picture } from "#records/media/picture.ts";
import { type RequestClient, until } from "../exchange.ts";
import { readHead } from "./page-head.ts";

/**
 * The limits for one kind of fetch. `wait` serves twice in `#get`: for the head of the answer,
 * redirects included, and then as the longest silence between pieces.
 */
interface Wanted {
  accept: string;
  /** Milliseconds until the answer begins, and between two of its pieces. */
  wait: number;
  /** Bytes. */
  most: number;
  /** Whether the beginning is of use by itself. */
  partly: boolean;
}

/**
 * The head of a page stands at its beginning, so a longer page is cut and used, not refused.
 */
const aPage: Wanted = {
  accept: "text/html,application/xhtml+xml;q=0.9,*/*;q=0.5",
  wait: 5000,
  most: 524_288,
  partly: true,
};

/**
 * A picture cut short can't be used, so one that is too long fails.
 */
const aPicture: Wanted = {
  accept: "image/jpeg,image/png,image/webp,image/gif;q=0.8,image/*;q=0.5",
  wait: 4000,
  most: 3_145_728,
  partly: false,
};

/**
 * Covers the picture's whole transfer, so that a slow one is dropped while there may still be time
 * to give the preview without it.
 */
const wholePicture = 8000;
/** A page may come in drops, and nobody waits longer than this for a preview. */
const wholePreview = 30_000;

/** Finds out what is behind a link, before the link is sent. */
export class LinkPreviewFetcher {
  constructor(private readonly platform: Pick<Platform, "clock" | "http" | "net" | "pictures">) {}

  /** Nothing when the page shows nothing, or on any failure. */
  async fetch(url: string): Promise<LinkPreview | undefined> {
    const { clock, http, net } = this.platform;
    try {
      // Redirects and picture addresses come from strangers, and must not reach into the user's own network.
      const client = await http.client({ dial: (to) => net.dial({ ...to, outside: true }) });
      try {
        // The limit spans page, redirects and picture together, since `#look` gets a client tied
        // to `late`.
        return await clock.within(wholePreview, (late) => this.#look(until(late, client), url));
      } finally {
        await client.close();
      }
    } catch {
      return undefined;
    }
  }

  async #look(client: RequestClient, url: string): Promise<LinkPreview | undefined> {
    // The decoder puts a replacement character for bytes that aren't UTF-8, such as a letter split
    // by the cut, and doesn't throw.
    const head = readHead(new TextDecoder().decode(await this.#get(client, url, aPage)));
    const image = head.picture ? await this.#thumbnail(client, head.picture, url) : undefined;
    const title = clip(head.title, 120);
    const description = clip(head.description, 220);
    if (!title && !description && !image) return undefined;
    return { url, host: new URL(url).hostname, title, description, image };
  }

  async #thumbnail(client: RequestClient, picture: string, page: string): Promise<Picture | undefined> {
    const { clock, pictures } = this.platform;
    try {
      // Throws for an address that can't be read, which the `catch` below turns into a preview
      // without picture.
      const url = new URL(picture, page).href;
      const bytes = await clock.within(wholePicture, (late) => this.#get(until(late, client), url, aPicture));
      // Bytes from a stranger's server are checked before `thumbnail` has to decode them.
      const source = admitPicture(bytes, "webPage");
      if (!source) return undefined;
      // The larger size is tried first. If even 96 is too heavy, the preview goes without a
      // picture.
      for (const size of [144, 96]) {
        const image = await pictures.thumbnail(source, size);
        if (image.length <= maxPreviewImage) return admitPicture(image, "card");
      }
    } catch {
      // The preview is kept without its picture.
    }
    return undefined;
  }

  async #get(
    client: RequestClient,
    url: string,
    { accept, wait, most, partly }: Wanted,
  ): Promise<Uint8Array> {
    const headers = {
      accept,
      "accept-language": "en",
      "user-agent": "Mozilla/5.0 (Mobile; rv:120.0) Gecko/20100101 Firefox/120.0 Velmura",
    };
    const request = { method: "GET", url, headers, limits: { silence: wait } };
    const answer = await this.platform.clock.within(wait, (late) => follow(until(late, client), request));
    const stated = Number(answer.headers["content-length"] ?? 0);
    // Without a stated length this compares 0, so `take` has to count what really comes. A page
    // stated as too long is let through, as its beginning will do.
    if (answer.status < 200 || answer.status > 299 || (stated > most && !partly)) {
      await answer.close();
      throw new Error("nothing to show");
    }
    const pieces: Uint8Array[] = [];
    let length = 0;
    // The piece that crosses the limit is kept before the error is thrown, so a cut page may be
    // somewhat longer than `most`.
    const take = (piece: Uint8Array) => {
      pieces.push(piece);
      length += piece.length;
      if (length > most) throw new PlatformError("too-long", `longer than ${most} bytes`);
    };
    // Only excess length is forgiven, and only for a page. After a silence or a reset, even a
    // page's first pieces are dropped.
    await answer.pieces(take).catch((error) => {
      if (!partly || error.code !== "too-long") throw error;
    });
    return concatBytes(...pieces);
  }
}

/** Follows redirects, four at most. */
async function follow(client: RequestClient, request: HttpRequest): Promise<HttpAnswer> {
  let { url } = request;
  // Counts from 4 down to 0, which makes five requests: the first and four redirects. A fifth
  // redirect ends in the error below.
  for (let left = 4; left >= 0; left--) {
    const answer = await client.send({ ...request, url });
    const { location } = answer.headers;
    // A redirect without a location comes back as the answer, and `#get` then refuses it for its
    // status.
    if (!location || ![301, 302, 303, 307, 308].includes(answer.status)) return answer;
    await answer.close();
    // Relative locations count from the address just asked, not from the first one.
    url = new URL(location, url).href;
  }
  throw new Error("sent on too often");
}
