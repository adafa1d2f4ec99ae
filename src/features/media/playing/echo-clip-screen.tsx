import { type ReactNode, useEffect, useState } from "react";
import type { AppState } from "#core/hall.ts";
import type { PageProps } from "#core/pages.ts";
import { ask, until } from "#net/exchange.ts";
import { admitPicture, type Picture } from "#records/picture.ts";
import { useAppState } from "#ui/app-scope.tsx";
import { BytesPicture } from "#ui/elements/bytes-picture.tsx";
import { ViewerPage } from "../pictures/viewer-page.tsx";
import { fileSource, memorySource, type Source } from "./sources.ts";
import { VideoPlayer } from "./video-player.tsx";

export interface EchoClip {
  /** "file://" and a path in Velmura's folder, or an address on the network. */
  readonly url: string;
  /** The address of a still picture, or empty. */
  readonly poster: string;
}

const longestFetch = 120_000;

/** One clip of the public side, which loops. `postBar` has the actions of its post. */
export function EchoClipScreen({ clip, postBar }: PageProps & { clip: EchoClip; postBar?: ReactNode }) {
  const app = useAppState();
  const [poster, setPoster] = useState<Picture>();
  useEffect(() => {
    const over = new AbortController();
    if (clip.poster)
      download(app, clip.poster, over.signal).then((bytes) => setPoster(admitPicture(bytes, "poster")));
    return () => over.abort();
  }, [app, clip.poster]);
  return (
    <ViewerPage label="Video" footer={postBar}>
      <VideoPlayer
        source={sourceOf(app, clip)}
        poster={poster && <BytesPicture bytes={poster} fit="contain" />}
      />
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
