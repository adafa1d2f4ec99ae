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
  const load = useCallback(async (address: string) => (await pictures.fetch(address))?.bytes, [pictures]);
  return <EchoClipScreen clip={clip} load={load} close={close} postBar={postBar?.(close)} />;
}
