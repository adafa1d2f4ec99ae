/*
 * Shows one backup setting in two forms, as a radio group and as a dropdown, beside a group of
 * toggles. Both forms read and write the same state, so a pick in one also moves the other.
 */
import { useState } from "react";
import styles from "../kit/kit.module.css";
import { Text } from "../text/text.tsx";
import { SettingsIconTone } from "./icon-orb.tsx";
import { ListPanel } from "./panels.tsx";
import { SettingsDropdownRow } from "./settings-dropdown-row.tsx";
import { SettingsLabel, SettingsRadioGroup, SettingsToggleGroup } from "./settings-rows.tsx";

/**
 * `as const` keeps the values as literals, from which the state below gets its type: "off", "week"
 * or "day".
 */
const choices = [
  { value: "off", label: "Off" },
  { value: "week", label: "Weekly", subtitle: "On Sundays, while you sleep", icon: "schedule" },
  { value: "day", label: "Daily", icon: "schedule" },
] as const;

const toggles = [
  { id: "copy", label: "Copy", icon: "contentCopy" },
  { id: "edit", label: "Edit", icon: "edit" },
] as const;

export function SettingsGroups() {
  const [often, setOften] = useState<(typeof choices)[number]["value"]>("week");
  const [shown, setShown] = useState(new Set<string>(["copy"]));
  // Makes a new set, since React would skip the render if it got the same object again. The id is
  // taken out first and put back only for `on`: from {copy}, switching "edit" on gives {copy,
  // edit}, and switching "copy" off then leaves {edit}.
  const toggle = (id: string, on: boolean) =>
    setShown(new Set([...shown].filter((one) => one !== id).concat(on ? id : [])));
  // Only "week" has an extra, which goes away when another value is picked.
  const extras = new Map([["week", <Text key="day">Another day of the week</Text>]] as const);
  const header = {
    icon: "schedule",
    title: "Back up automatically",
    subtitle: "What is on this device",
  } as const;
  const choice = { ...header, choices, value: often, onChanged: setOften };
  return (
    <SettingsIconTone>
      <div className={styles.columns}>
        <div>
          <SettingsLabel text="All in sight" />
          <ListPanel>
            <SettingsRadioGroup {...choice} extras={extras} />
          </ListPanel>
        </div>
        <div>
          <SettingsLabel text="On, off and in a menu" />
          <ListPanel>
            <SettingsToggleGroup
              icon="moreVert"
              title="Message menu"
              subtitle="What it offers"
              toggles={toggles}
              isOn={(id) => shown.has(id)}
              onChanged={toggle}
            />
            <SettingsDropdownRow {...header} choices={choices} value={often} onChanged={setOften} />
          </ListPanel>
        </div>
      </div>
    </SettingsIconTone>
  );
}
