import { type ReactNode, useMemo } from "react";
import { minute } from "#core/durations.ts";
import type { AppState } from "#core/hall.ts";
import type { PageProps } from "#core/pages.ts";
import { ask, until } from "#net/exchange.ts";
import { admitPicture } from "#records/media/picture.ts";
import { useAppState } from "#ui/app-scope.tsx";
import { BytesPicture } from "#ui/elements/bytes-picture.tsx";
import { useRead } from "#ui/use-read.ts";
import { ViewerPage } from "../viewer/viewer-page.tsx";
import { fileSource, memorySource, type Source } from "./sources.ts";
import { VideoPlayer } from "./video-player.tsx";

interface EchoClip {
  /** "file://" and a path in Velmura's folder, or an address on the network. */
  readonly url: string;
  /** The address of a still picture, or empty. */
  readonly poster: string;
}

const longestFetch = 2 * minute;

interface EchoClipScreenProps extends PageProps {
  clip: EchoClip;
  /** Fetches what lies at its addresses, where they aren't those of a host. */
  load?: ((address: string, unwanted: AbortSignal) => Promise<Uint8Array | undefined>) | undefined;
  /** What can be done with its post. */
  postBar?: ReactNode;
}

/** One clip of the public side, which loops. */
export function EchoClipScreen({ clip, load, postBar }: EchoClipScreenProps) {
  const app = useAppState();
  const { value: poster } = useRead(
    async (unwanted) => {
      if (!clip.poster) return undefined;
      const bytes = await (load?.(clip.poster, unwanted) ?? download(app, clip.poster, unwanted));
      return admitPicture(bytes, "poster");
    },
    [app, clip.poster, load],
  );
  const source = useMemo(
    () => (load ? memorySource((unwanted) => load(clip.url, unwanted), "video/mp4") : sourceOf(app, clip)),
    [app, clip, load],
  );
  return (
    <ViewerPage label="Video" footer={postBar}>
      <VideoPlayer source={source} poster={poster && <BytesPicture bytes={poster} fit="contain" />} />
    </ViewerPage>
  );
}

/** The page may load nothing from another host, so a clip on the network plays from memory. */
function sourceOf(app: AppState, { url }: EchoClip): Source {
  if (url.startsWith("file://")) return fileSource(app, decodeURIComponent(new URL(url).pathname));
  return memorySource((unwanted) => download(app, url, unwanted), "video/mp4");
}

async function download(
  { clock, program }: AppState,
  url: string,
  unwanted: AbortSignal,
): Promise<Uint8Array | undefined> {
  const reply = await ask(until(unwanted, program.http), clock, { method: "GET", url }, longestFetch).catch(
    () => undefined,
  );
  return reply?.status === 200 ? reply.bytes : undefined;
}
