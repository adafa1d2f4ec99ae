/*
 * Lists the private Varos of this device and draws one of them as a row to tap. useVaros flattens
 * a conversation and its group into a plain record and filters the records by the query. VaroRow
 * shows such a record with avatar, name, handle and, if there are any, the number of unread
 * messages.
 */
import { searchable } from "#core/searchable.ts";
import type { Group } from "#records/group.ts";
import { useAppData } from "#ui/app-scope.tsx";
import { useLang } from "#ui/language/lang-scope.tsx";
import { Text } from "#ui/text/text.tsx";
import { VaroAvatar } from "../avatars/varo-avatar.tsx";
import { V4Count } from "../elements/forms/choosers.tsx";
import styles from "./private-varos.module.css";

/** What a list shows of a private Varo. */
interface ListedVaro extends Pick<Group, "avatarPath" | "ended" | "name"> {
  readonly chat: string;
  readonly handle: string;
  readonly unread: number;
}

/** The private Varos on this device, of which those with this in their names. The list of chats doesn't show them. */
export function useVaros(query = ""): readonly ListedVaro[] {
  // Leading colons are dropped because handles are kept without the ":::" that the row puts before
  // them: ":::sea" looks for "sea".
  const words = searchable(query.trim()).replace(/^:+/, "");
  const varos = useAppData(({ zidure }) =>
    zidure.privateVaros.echoConvos.flatMap(({ contact, group, unread }) => {
      // An empty array makes flatMap leave the conversation out, so every record below has a
      // handle.
      if (!group?.echo) return [];
      const { avatarPath, echo, ended, name } = group;
      return { chat: contact.id, handle: echo.hd, avatarPath, ended, name, unread };
    }),
  );
  // Joined by a space, name and handle are searched as one text, and a query may run from the end
  // of the name into the handle.
  return varos.filter(({ handle, name }) => searchable(`${name} ${handle}`).includes(words));
}

export function VaroRow({ varo, onTap }: { varo: ListedVaro; onTap: () => void }) {
  const lang = useLang();
  const { chat, handle, name, unread } = varo;
  return (
    <button type="button" className={styles.row} data-testid={`varo-${chat}`} onClick={onTap}>
      <VaroAvatar group={varo} size={44} />
      <span className={styles.listed}>
        <Text verbatim as="strong" maxLines={1}>
          {name}
        </Text>
        <Text verbatim maxLines={1}>{`:::${handle}`}</Text>
      </span>
      {unread > 0 && (
        <span role="img" aria-label={lang.tx("{0} unread", unread)}>
          <V4Count count={unread} />
        </span>
      )}
    </button>
  );
}
