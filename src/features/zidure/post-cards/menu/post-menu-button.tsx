import type { WaveCard } from "#records/zidure/public-post.ts";
import { IconButton } from "#ui/elements/buttons/icon-button.tsx";
import { usePlace } from "#ui/over/place-scope.tsx";
import { useMenu } from "#ui/over/popups/popup-menu.tsx";
import { useAction } from "#ui/use-action.ts";
import { v4PublicPostAct, v4PublicPostItems } from "./post-menu.ts";

interface PostMenuButtonProps {
  card: WaveCard;
  /** The post was deleted. */
  onDeleted?: () => void;
  testId?: string;
}

/** Further things to do with a post. */
export function PostMenuButton({ card, onDeleted, testId = `v4-more-${card.post.id}` }: PostMenuButtonProps) {
  const here = usePlace();
  const menu = useMenu();
  const { run } = useAction(async (below: HTMLElement) => {
    const chosen = await menu(below, { name: "More", entries: v4PublicPostItems(here.app, card) });
    if (chosen && (await v4PublicPostAct(here, card, chosen))) onDeleted?.();
  });
  return (
    <IconButton
      icon="moreHoriz"
      size={22}
      label="More"
      data-testid={testId}
      onClick={({ currentTarget }) => run(currentTarget)}
    />
  );
}
