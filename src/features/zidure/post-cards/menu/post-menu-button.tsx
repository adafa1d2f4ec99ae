/*
 * Shows the "more" button of a post, takes its entries from the post menu, and passes the choice
 * back there to be carried out.
 */
import type { WaveCard } from "#records/zidure/public-post.ts";
import { usePlace } from "#ui/over/place-scope.tsx";
import { MenuButton } from "#ui/over/popups/menu-button.tsx";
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
  return (
    <MenuButton
      icon="moreHoriz"
      size={22}
      entries={() => v4PublicPostItems(here.app, card)}
      onChosen={async (chosen) => {
        // Other choices, a cancelled deletion and a refused one don't give true, so the caller
        // keeps the post in its list.
        if (await v4PublicPostAct(here, card, chosen)) onDeleted?.();
      }}
      testId={testId}
    />
  );
}
