import {
  type CountryCode,
  isSupportedCountry,
  parsePhoneNumberFromString as parse,
} from "libphonenumber-js/max";

// This file brings the numbering plans of all countries along: load it with `import()`.

const retired: Record<string, string> = { BU: "MM", DD: "DE", FX: "FR", TP: "TL", YD: "YE", ZR: "CD" };

/** "+", the country's code and the national number; nothing for what is no valid number. */
export function normalize(text: string, region: CountryCode): string | undefined {
  const number = parse(text, region);
  return number?.isValid() ? number.number : undefined;
}

/** The country of numbers that are written without a code: that of the user's own number, else the device's, else India. */
export function regionOf(ownNumber: string | undefined, deviceCountry = ""): CountryCode {
  const country = retired[deviceCountry] ?? deviceCountry;
  return parse(ownNumber ?? "")?.country ?? (isSupportedCountry(country) ? country : "IN");
}

export function displayOf(number: string): string {
  return parse(number)?.formatInternational() ?? number;
}
