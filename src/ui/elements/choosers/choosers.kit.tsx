/*
 * Shows the tab bar, filters, capsules, selects and spectrum bars with sample values. Each
 * component keeps its own choice in local state and hands it down together with the setter, so a
 * tap comes back as a new value and is drawn on the next render.
 */
import { useState } from "react";
import styles from "../../kit/kit.module.css";
import { SpectrumBar } from "../../settings/spectrum-bar.tsx";
import { Icon, type IconName } from "../icons/icon.tsx";
import { VelmuraCapsule } from "./capsule.tsx";
import { FilterTitle, StackedFilterRow } from "./filter-row.tsx";
import { VelmuraSelect } from "./select.tsx";
import { VelmuraTabBar, type VelmuraTabItem } from "./tab-bar.tsx";

/**
 * The test id is built from the icon, and `VelmuraTabBar` also uses it as the React key, so two
 * tabs in one bar need different icons.
 */
const tab = (label: string, icon: IconName): VelmuraTabItem => ({
  label,
  // Ignores whether the tab is selected: the same icon is drawn either way.
  glyph: () => <Icon name={icon} />,
  testId: `tab-${icon}`,
});

export function TabBars() {
  const [selected, select] = useState(0);
  const items = [tab("Chats", "person"), tab("Calls", "schedule"), tab("Data", "info")];
  return <VelmuraTabBar items={items} selected={selected} onSelect={select} />;
}

/**
 * `as const` keeps each icon name as a literal type; widened to `string` it would no longer fit
 * `IconName`. The last entry shows a long label and a count of 0, which is still drawn.
 */
const filters = [
  { label: "All", icon: "info", count: 128 },
  { label: "Incoming", icon: "arrowBack", count: 64 },
  { label: "Outgoing", icon: "arrowForward", count: 61 },
  { label: "Vorübergehend nicht erreichbar", icon: "block", count: 0 },
] as const;

export function Filters() {
  const [chosen, choose] = useState(0);
  // Both rows get the same index and setter, so a tap in either one moves the selection in both
  // and changes the title.
  const row = { items: filters, selected: chosen, onSelect: choose };
  return (
    <div className={styles.column}>
      <FilterTitle title="Calls" filter={filters[chosen]?.label ?? ""} />
      <StackedFilterRow {...row} />
      <StackedFilterRow {...row} showLabels ring />
    </div>
  );
}

export function Capsules() {
  // An index into the three labels, which also picks the count: 0 is "All" with no count, 1 is
  // "Unread" with 12.
  const [chosen, choose] = useState(0);
  return (
    <div className={styles.row}>
      {["All", "Unread", "Family"].map((label, index) => (
        <VelmuraCapsule
          key={label}
          label={label}
          count={[undefined, 12, 3][index]}
          selected={chosen === index}
          onTap={() => choose(index)}
        />
      ))}
      <VelmuraCapsule label="New circle" icon="add" showLabel={false} onTap={() => {}} />
      <VelmuraCapsule label="Edit" icon="edit" compact onTap={() => {}} />
      <VelmuraCapsule label="Not now" icon="lock" compact enabled={false} onTap={() => {}} />
    </div>
  );
}

const lengths = ["A day", "A week", "A month"];

export function Selects() {
  const [length, setLength] = useState(lengths[1]);
  // Shared by both selects. Only the first gets `onChanged`; the second follows its value but is
  // disabled.
  const select = { name: "How long", options: lengths, labelOf: (option: string) => option };
  return (
    <div className={styles.column}>
      <VelmuraSelect {...select} value={length} onChanged={setLength} />
      <VelmuraSelect {...select} value={length} />
    </div>
  );
}

/**
 * Starts and ends with the same colour, so both ends of the bar look alike.
 */
const hues = [0xffff0000, 0xffffff00, 0xff00ff00, 0xff00ffff, 0xff0000ff, 0xffff00ff, 0xffff0000] as const;

export function SpectrumBars() {
  const [hue, setHue] = useState(0.6);
  const [strength, setStrength] = useState(0.25);
  return (
    <div className={styles.column}>
      <SpectrumBar name="Hue" colors={hues} value={hue} onChanged={setHue} />
      <SpectrumBar
        name="Strength"
        colors={[0xffffffff, 0xff0066ff]}
        value={strength}
        onChanged={setStrength}
        testId="spectrum-strength"
      />
    </div>
  );
}
