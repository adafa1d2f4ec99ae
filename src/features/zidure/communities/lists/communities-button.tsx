/*
 * Draws the icon button that leads to the joined communities and puts an amber dot on its icon
 * while private posts there are unread. The subscription boils the unread count down to a yes or
 * no, so the dot tells that something waits, not how much.
 */
import { useApp } from "#ui/app-scope.tsx";
import iconButton from "#ui/elements/buttons/icon-button.module.css";
import { Icon } from "#ui/elements/icons/icon.tsx";
import { TipButton } from "#ui/over/notices/tip-button.tsx";
import { usePlace } from "#ui/over/place-scope.tsx";
import { V4AmberDot } from "../../elements/pages/amber-dot.tsx";
import { openV4JoinedCommunities } from "./open-lists.ts";

/** Leads to the user's communities, and tells when something in them waits. */
export function V4CommunitiesButton() {
  const here = usePlace();
  const waits = useApp(({ zidure }) => zidure.communities.memberships.privateUnread > 0);
  const icon = <Icon name="groups" />;
  return (
    <TipButton
      className={iconButton.button}
      label="Communities"
      data-testid="v4-communities"
      onClick={() => void openV4JoinedCommunities(here)}
    >
      {waits ? <V4AmberDot on={icon} large testId="v4-communities-dot" /> : icon}
    </TipButton>
  );
}
