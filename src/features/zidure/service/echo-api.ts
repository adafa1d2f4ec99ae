import { orNone } from "#core/or-none.ts";
import { pathOf } from "#net/address.ts";
import { type ApiOf, apiOf } from "#net/api/call.ts";
import type { PnPhoto } from "#records/zidure/public-post.ts";
import type { ServiceParts } from "./asked.ts";
import { echoCalls } from "./echo-calls.ts";
import { mediaCalls } from "./media-calls.ts";
import { openCalls, ownerCalls } from "./owner-calls.ts";
import { postCalls } from "./post-calls.ts";
import { tokenCalls } from "./token-calls.ts";
import { velmCalls } from "./velm-calls.ts";

const calls = {
  ...echoCalls,
  ...postCalls,
  ...mediaCalls,
  ...tokenCalls,
  ...velmCalls,
  ...ownerCalls,
  ...openCalls,
};

/**
 * All that can be asked of the public service. Each is a row of the tables in this folder:
 *
 *     const echo = await app.zidure.access.echoApi.show(id);
 *
 * A refusal fails with an `EchoApiError`, and the way there with a `PlatformError`.
 */
export type EchoApi = ApiOf<typeof calls>;

export function echoApi(service: ServiceParts): EchoApi {
  return apiOf(calls, service);
}

/**
 * Where pictures lie, for the one loader that fetches them. A version changes with its picture. Views ask while they are
 * drawn, so an id that can't be part of an address gives none.
 */
export const addresses = {
  avatar: (echo: string, version: string) =>
    orNone(() => versioned(pathOf`/api/echo/${echo}/avatar`, version)),
  media: (echo: string, media: string) => orNone(() => pathOf`/api/echo/${echo}/media/${media}`),
  banner: (echo: string, version: string) =>
    orNone(() => versioned(pathOf`/api/echo/${echo}/banner`, version)),
  pnPhoto: ({ echo, pn, pph }: PnPhoto) =>
    orNone(() => versioned(pathOf`/api/echo/${echo}/pn/${pn}/photo`, pph)),
};

/** What the id of a file says of it. */
export const mediaIds = {
  isAudio: (id: string) => id.startsWith("aud"),
  isVideo: (id: string) => id.startsWith("vid"),
  /** The still picture of a clip. */
  posterOf: (id: string) => `${id}p`,
  audioOf: (ids: readonly string[]) => ids.find((id) => id.startsWith("aud")),
};

function versioned(path: string, version: string): string {
  return `${path}?${new URLSearchParams({ v: version })}`;
}
