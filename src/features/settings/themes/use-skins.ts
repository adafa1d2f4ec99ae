import { useApp } from "#ui/app-scope.tsx";
import { attempt } from "#ui/attempt.ts";
import { usePlace } from "#ui/over/place-scope.tsx";
import type { ChatSkin } from "#ui/theme/chat-skin.ts";
import type { SurfaceSkin } from "#ui/theme/surface-skin.ts";

/**
 * A skin, and what changes it. The change is made to the skin as it is at that moment, which after a sheet may no
 * longer be the one that was drawn.
 */
type Editable<Skin> = [skin: Skin, change: (changed: (skin: Skin) => Skin) => void];

export function useChatSkin(): Editable<ChatSkin> {
  const here = usePlace();
  const { appearance } = here.app;
  return [
    useApp(() => appearance.chatSkin),
    (changed) => void attempt(here, () => appearance.setChatSkin(changed(appearance.chatSkin))),
  ];
}

export function useSurfaceSkin(): Editable<SurfaceSkin> {
  const here = usePlace();
  const { appearance } = here.app;
  return [
    useApp(() => appearance.surfaceSkin),
    (changed) => void attempt(here, () => appearance.setSurfaceSkin(changed(appearance.surfaceSkin))),
  ];
}
