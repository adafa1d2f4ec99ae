import { useCallback } from "react";
import type { PageProps } from "#core/pages.ts";
import { EchoClipScreen } from "#features/media/playing/echo-clip-screen.tsx";
import { useAppState } from "#ui/app-scope.tsx";
import type { PublicClip } from "../media/media-carousel.tsx";
import type { ViewedPost } from "./open-viewer.ts";
import { V4PostBubbles } from "./post-bubbles.tsx";

interface V4ClipPageProps extends PageProps {
  clip: PublicClip;
  post?: ViewedPost | undefined;
}

/** The clip of a post, with what can be done with the post. It plays from memory: a page can't load it by itself. */
export function V4ClipPage({ clip, post, close }: V4ClipPageProps) {
  const { pictures } = useAppState().zidure;
  const load = useCallback(async (address: string) => (await pictures.fetch(address))?.bytes, [pictures]);
  const bubbles = post && <V4PostBubbles {...post} close={close} />;
  return <EchoClipScreen clip={clip} load={load} close={close} postBar={bubbles} />;
}
