import { useCallback } from "react";
import type { PageProps } from "#core/pages.ts";
import { EchoClipScreen } from "#features/media/playing/echo-clip-screen.tsx";
import { useAppState } from "#ui/app-scope.tsx";
import type { PublicClip } from "../media/media-carousel.tsx";
import type { PostBar } from "./open-viewer.ts";

interface V4ClipPageProps extends PageProps {
  clip: PublicClip;
  postBar?: PostBar | undefined;
}

/** The clip of a post, with what can be done with the post. It plays from memory: a page can't load it by itself. */
export function V4ClipPage({ clip, postBar, close }: V4ClipPageProps) {
  const { pictures } = useAppState().zidure;
  const load = useCallback(
    (address: string, unwanted: AbortSignal) =>
      address === clip.url ? pictures.clip(address, unwanted) : pictures.picture(address),
    [clip.url, pictures],
  );
  return <EchoClipScreen clip={clip} load={load} close={close} postBar={postBar?.(close)} />;
}
