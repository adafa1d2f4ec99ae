/*
 * Lets the user decide who sees their picture and Flashes, by a mode and, for two of the modes, a
 * list of chats. A mode without a list is stored at once, while one with a list first opens the
 * picker and changes nothing if the user leaves it. The stored audience is read again after each
 * wait, so that only the mode and the picks are replaced. Picks are ids that can outlive their
 * chats, so they are resolved to current chats before they are shown or offered.
 */
import type { PageProps } from "#core/pages.ts";
import { VelmuraTargetPicker } from "#features/sharing/picker/target-picker.tsx";
import type { Conversation } from "#records/conversation.ts";
import { type FlashAudienceMode, flashAudienceModeLabels } from "#records/zidure/flash-audience.ts";
import { useApp, useAppState } from "#ui/app-scope.tsx";
import { Avatar } from "#ui/avatars/avatar.tsx";
import type { IconName } from "#ui/elements/icons/icon.tsx";
import { verbatim } from "#ui/language/lang.ts";
import type { Place } from "#ui/over/place.ts";
import { usePlace } from "#ui/over/place-scope.tsx";
import { showVelmuraModal } from "#ui/over/sheets/sheets.tsx";
import { SettingsFrame } from "#ui/settings/frame/settings-screen.tsx";
import { PanelRow } from "#ui/settings/panel-row.tsx";
import { ListPanel } from "#ui/settings/panels.tsx";
import { SettingsDropdownRow } from "#ui/settings/settings-dropdown-row.tsx";
import { Text } from "#ui/text/text.tsx";
import { useAction } from "#ui/use-action.ts";
import styles from "./audience-screen.module.css";
import { FlashAudienceSwitch } from "./audience-switch.tsx";
import { isListMode } from "./audience-texts.ts";

const icons: Record<FlashAudienceMode, IconName> = {
  everyone: "public",
  noOne: "block",
  showOnly: "visibility",
  hideOnly: "visibilityOff",
};
/**
 * The dropdown has the modes in the order of the labels.
 */
const modes = Object.entries(flashAudienceModeLabels).map(([mode, label]) => {
  const value = mode as FlashAudienceMode;
  return { value, label, icon: icons[value] };
});

/** Who may see the user's picture and Flashes. */
export function FlashAudienceScreen() {
  const here = usePlace();
  const { audience } = useAppState().flashes;
  const current = useApp(() => audience.flashAudience);
  const { mode, on, picks } = current;
  // Picks without a chat here are left out, so the rows and the number below can be fewer than the
  // stored picks.
  const chats = useApp(() => picks.flatMap((pick) => audience.chatOf(pick) ?? []));

  const setMode = useAction(async (next: FlashAudienceMode) => {
    if (!isListMode(next))
      return audience.setFlashAudience({ ...audience.flashAudience, mode: next, picks: [] });
    // The picks of the current mode are ticked at first, also when the list changes its meaning
    // from one mode to the other.
    const chosen = await pickFlashAudience(here, next, picks);
    // Neither leaving the picker nor an empty choice changes the mode, so a list mode is never
    // begun here with nobody on it.
    if (chosen?.length)
      await audience.setFlashAudience({ ...audience.flashAudience, mode: next, picks: chosen });
  });
  const change = useAction(async () => {
    // This is false without a list and undefined when the user left. An empty array is truthy and
    // goes on, since it means that the list was cleared.
    const chosen = isListMode(mode) && (await pickFlashAudience(here, mode, picks));
    if (!chosen) return;
    const isNobody = chosen.length === 0;
    // Another device may have switched it off while the user chose.
    await audience.setFlashAudience({
      ...audience.flashAudience,
      mode: isNobody ? "everyone" : mode,
      picks: chosen,
    });
  });

  return (
    <SettingsFrame title="Avatar & Vazad">
      <div data-testid="flash-audience-screen">
        <ListPanel>
          <FlashAudienceSwitch />
          <SettingsDropdownRow
            icon="visibility"
            title="Who can see"
            subtitle={
              on ? "Your picture and your Flashes, on their device" : "Nobody while Avatar & Vazad is off"
            }
            choices={modes}
            value={mode}
            onChanged={setMode.run}
            testId="flash-audience-mode"
          />
        </ListPanel>
        {isListMode(mode) && (
          <>
            <Text as="h2" className={styles.label} data-testid="flash-audience-label">
              {mode === "showOnly" ? "WHO CAN SEE" : "WHO CANNOT SEE"}
            </Text>
            <ListPanel>
              {chats.map((chat) => (
                <PickRow key={chat.contact.id} chat={chat} />
              ))}
              <PanelRow
                icon="edit"
                title="Change the list"
                subtitle={`${flashAudienceModeLabels[mode]} · ${chats.length} picked`}
                onTap={change.run}
                testId="flash-audience-change"
              />
            </ListPanel>
          </>
        )}
      </div>
    </SettingsFrame>
  );
}

function PickRow({ chat }: { chat: Conversation }) {
  const { contact, group } = chat;
  // The name is read from the contacts on its own for each row, so the row follows when it changes
  // there.
  const name = useApp(({ contacts }) => contacts.contactDisplay(contact));
  return (
    <PanelRow
      icon="person"
      leading={
        <span className={styles.picture}>
          <Avatar of={chat} size={36} />
        </span>
      }
      title={verbatim(name)}
      subtitle={group ? "Group · every member" : verbatim(contact.handle)}
      testId={`flash-audience-pick-${contact.id}`}
    />
  );
}

interface PickerProps {
  mode: "showOnly" | "hideOnly";
  picks: readonly string[];
}

/**
 * Gives the ids of the chosen chats; nothing when the user left. Picks that can't be offered now, such as somebody who is
 * blocked, stay: they would otherwise see everything once they are let in again.
 */
async function pickFlashAudience(
  here: Place,
  mode: PickerProps["mode"],
  picks: readonly string[],
): Promise<string[] | undefined> {
  const { audience } = here.app.flashes;
  // The picker compares ids of present chats. A pick may still hold the account of somebody whose
  // chat was deleted and has since begun again, so it is swapped for the new chat's id; one
  // without a chat is passed on as it is.
  const currentIds = picks.map((pick) => audience.chatOf(pick)?.contact.id ?? pick);
  const answer = await showVelmuraModal<PickerProps, string[]>(here, AudiencePicker, {
    mode,
    picks: currentIds,
  });
  // If the place is gone by the time of the answer, it counts as if the user had left.
  return here.gone ? undefined : answer;
}

function AudiencePicker({ close, mode, picks }: PickerProps & PageProps<string[]>) {
  const { conversations, flashes } = useAppState();
  // Only these chats can be ticked or unticked, so a pick outside them is out of the user's reach
  // here.
  const targets = useApp(() => conversations.shareInTargets);
  return (
    <VelmuraTargetPicker
      targets={targets}
      verb={flashAudienceModeLabels[mode]}
      titleIcon="autoAwesome"
      sendIcon="visibility"
      initialPicks={new Set(picks)}
      onSend={(chosen, offered) => {
        // Holds what was offered rather than what was chosen: a chat that was offered and isn't
        // chosen has been unticked on purpose and must not come back as kept.
        const choices = new Set(offered.map(({ contact }) => contact.id));
        // Picks that weren't offered stay, but not when "show only" becomes "hide from", or the other way round: somebody from whom the user
        // hides would then see everything.
        const isSameList = mode === flashes.audience.flashAudience.mode;
        // With the picks x and y, of which only x is offered along with z, unticking x and ticking
        // z leaves y as kept, and the result is z and y.
        const kept = isSameList ? picks.filter((pick) => !choices.has(pick)) : [];
        const all = [...chosen.map(({ contact }) => contact.id), ...kept];
        // Picks whose chats are gone are kept beside others, since such a chat may come back. A list of nothing else counts as empty.
        close(all.some((pick) => conversations.byId(pick)) ? all : []);
      }}
      testId="flash-audience-picker"
    />
  );
}
