/*
 * Offers what the user can do with a private Varo and carries it out. The entries depend on the
 * user's rights, and the id of the chosen one picks the function in deeds. Rotating, closing and
 * unfollowing ask for confirmation first. Their failures come together in tellRefusal, which shows
 * the error kept by groups.admin, and only a successful unfollow calls onFaded.
 */
import type { Conversation } from "#records/conversation.ts";
import { type Group, isAdmin } from "#records/group.ts";
import { useAppState } from "#ui/app-scope.tsx";
import { velmuraConfirm } from "#ui/over/dialogs/dialogs.tsx";
import { showVelmuraSnack } from "#ui/over/notices/snacks.ts";
import { usePlace } from "#ui/over/place-scope.tsx";
import { MenuButton } from "#ui/over/popups/menu-button.tsx";
import { v4MenuItem } from "../elements/menu-item.ts";
import { shareEchoKey } from "./share-key.ts";

interface VaroMenuProps {
  varo: Conversation & { group: Group };
  canPost: boolean;
  /** The user has unfollowed it, and it is gone. */
  onFaded: () => void;
}

export function VaroMenu({ varo, canPost, onFaded }: VaroMenuProps) {
  const { groups, relayAccountId: me, zidure } = useAppState();
  const here = usePlace();
  const { echo, ended } = varo.group;
  const name = `:::${echo?.hd}`;
  // Once a Varo has ended, even an admin loses the entries for rotating and closing.
  const conducts = isAdmin(varo.group, me) && !ended;

  // An id added to entries needs a function here under the same key, since onChosen calls
  // deeds[chosen] directly.
  const deeds = {
    about: () => zidure.ways.showEcho(here, { chat: varo.contact.id }),
    key: () => shareEchoKey(here, varo),
    async rotate() {
      const confirmed = await velmuraConfirm(here, {
        icon: "key",
        title: "Rotate the invite key?",
        body: "Every copy of the current key stops working. People who already follow keep reading; new people need the new key.",
        confirmLabel: "Rotate",
      });
      if (confirmed) tellRefusal(await groups.admin.echoRotateKey(varo));
    },
    async close() {
      const confirmed = await velmuraConfirm(here, {
        icon: "cancel",
        title: ["Close {0}?", name],
        body: "It becomes read-only for everyone who follows it. Nobody can post again.",
        confirmLabel: "Close Varo",
        danger: true,
      });
      if (confirmed) tellRefusal(await groups.admin.groupDissolve(varo));
    },
    async fade() {
      const confirmed = await velmuraConfirm(here, {
        icon: "volumeOff",
        title: ["Unfollow {0}?", name],
        body:
          echo?.v === undefined
            ? "Your device stops receiving it. The other members’ devices update their member list; the Varo itself shows nothing. You can follow again with the key."
            : "Your device stops receiving it and the group that brought you in cannot pull you back. The other members’ devices update their member list; the Varo itself shows nothing.",
        confirmLabel: "Unfollow",
      });
      if (!confirmed) return;
      // The answer has to be awaited before onFaded, which tells the owner of this menu that the
      // Varo is gone.
      const faded = await zidure.privateVaros.fadeEcho(varo);
      if (faded) onFaded();
      else tellRefusal(false);
    },
  };

  // Stays silent unless the deed failed, an error text is there and the place still exists. The
  // error is read at the time of the call, after the deed has been awaited, so it can't be one
  // remembered from rendering.
  function tellRefusal(done: boolean): void {
    const { lastGroupError } = groups.admin;
    if (!done && lastGroupError && !here.gone) showVelmuraSnack(here, lastGroupError, { kind: "error" });
  }

  // A follower who can't post gets About and Unfollow; an admin of an open Varo who can post gets
  // all five.
  const entries = () => [
    v4MenuItem("about" as const, "infoOutlined", "About this Varo"),
    ...(canPost ? [v4MenuItem("key" as const, "key", "Share invite key")] : []),
    ...(conducts
      ? [
          v4MenuItem("rotate" as const, "autorenew", "Rotate invite key"),
          v4MenuItem("close" as const, "lock", "Close Varo", { danger: true }),
        ]
      : []),
    v4MenuItem("fade" as const, "personRemove", "Unfollow", { danger: true }),
  ];
  return <MenuButton size={24} entries={entries} onChosen={(chosen) => deeds[chosen]()} testId="varo-menu" />;
}
