/*
 * Draws the contents of two sheets about the user's picture: the menu of actions and the list of
 * people who have opened it. The menu carries nothing out itself; a tap closes it with the name of
 * an action, and whoever opened it acts on that. Both sheets draw on avatars.pfpViews, a map from
 * account to the time of viewing. Its size gives the count in the menu, and its entries give the
 * order and the ages in the list.
 */
import { minute } from "#core/durations.ts";
import type { PageProps } from "#core/pages.ts";
import { useApp } from "#ui/app-scope.tsx";
import { Avatar } from "#ui/avatars/avatar.tsx";
import { Icon } from "#ui/elements/icons/icon.tsx";
import type { Words } from "#ui/language/lang.ts";
import { SheetLine } from "#ui/over/sheets/sheet-line.tsx";
import { SheetGrabber } from "#ui/over/sheets/sheets.tsx";
import { scrollable } from "#ui/scrollable.ts";
import { Text, worded } from "#ui/text/text.tsx";
import styles from "./picture-sheets.module.css";
import type { PictureAction } from "./show-set-avatar.ts";

/** What the user can do about their picture. */
export function PictureSheet({ close }: PageProps<PictureAction>) {
  // Without a picture there is nothing to view, remove or count, so those lines are left out and
  // "Change photo" reads "Choose photo".
  const { hasAvatar, views } = useApp(({ avatars }) => ({
    hasAvatar: avatars.hasAvatar,
    views: avatars.pfpViews.size,
  }));
  return (
    <div ref={scrollable} className={styles.sheet}>
      <SheetGrabber />
      <p className={styles.promise}>
        <Icon name="lock" size={16} />
        <Text>
          Your picture is shared only with your :Handles, end-to-end encrypted. The relay never sees it.
        </Text>
      </p>
      {hasAvatar && (
        <SheetLine icon="accountCircleOutlined" label="View my avatar" onTap={() => close("view")} />
      )}
      <SheetLine
        icon="photoLibrary"
        label={hasAvatar ? "Change photo" : "Choose photo"}
        onTap={() => close("choose")}
      />
      <SheetLine icon="description" label="Browse files" onTap={() => close("browse")} />
      <SheetLine
        icon="storage"
        label="From Velmura · Data"
        testId="avatar-from-data"
        onTap={() => close("data")}
      />
      {hasAvatar && <SheetLine icon="visibility" label={seenBy(views)} onTap={() => close("views")} />}
      {hasAvatar && (
        <SheetLine icon="deleteOutline" label="Remove photo" danger onTap={() => close("remove")} />
      )}
    </div>
  );
}

/**
 * The number stays apart from its sentence, so that the sentence can be translated as a whole: 3
 * gives "Seen by {0} contacts" with 3 beside it.
 */
function seenBy(count: number): Words {
  if (count === 0) return "Not seen by anyone yet";
  return count === 1 ? "Seen by 1 contact" : ["Seen by {0} contacts", count];
}

/** Who has opened the user's picture, the latest first. */
export function SeenBySheet() {
  // Spreading the map makes a new array, so the sort leaves pfpViews as it is. Larger times come
  // first: views at 100 and 250 put the account with 250 on top.
  const viewers = useApp(({ avatars }) =>
    [...avatars.pfpViews].sort(([, a], [, b]) => b - a).map(([account]) => account),
  );
  if (viewers.length === 0)
    return (
      <Text as="p" className={styles.nobody}>
        No one has opened your profile picture full-screen yet.
      </Text>
    );
  return (
    <ul className={styles.viewers}>
      {viewers.map((account) => (
        <Viewer key={account} account={account} />
      ))}
    </ul>
  );
}

function Viewer({ account }: { account: string }) {
  // Undefined when no chat with this account is left; the row then says "A former :Handle". Only a
  // real name is shown verbatim, since the fallback is the app's own wording and may be
  // translated.
  const name = useApp(({ contacts, conversations }) => {
    const chat = conversations.byAccount(account);
    return chat && contacts.contactDisplay(chat.contact);
  });
  const when = useApp(({ avatars, clock }) => agoText(clock.now() - (avatars.pfpViews.get(account) ?? 0)));
  return (
    <li className={styles.viewer}>
      <Avatar of={account} size={38} />
      <Text verbatim={name !== undefined} maxLines={1} className={styles.name}>
        {name ?? "A former :Handle"}
      </Text>
      <Text {...worded(when)} className={styles.when} />
    </li>
  );
}

/**
 * Each step rounds down, so an age is never overstated: 59 seconds is "just now", 90 minutes is 1h
 * and 47 hours is 1d. A time slightly ahead of the clock gives a negative age and also reads "just
 * now".
 */
function agoText(milliseconds: number): Words {
  const minutes = Math.floor(milliseconds / minute);
  if (minutes < 1) return "just now";
  if (minutes < 60) return ["{0}m ago", minutes];
  const hours = Math.floor(minutes / 60);
  return hours < 24 ? ["{0}h ago", hours] : ["{0}d ago", Math.floor(hours / 24)];
}
