// Numbers with a few decimals. Unlike `toFixed`, these round the decimal number: an exact half goes up.

const decimals = (least: number, most: number) =>
  new Intl.NumberFormat("en-US", { minimumFractionDigits: least, maximumFractionDigits: most, useGrouping: false });

export const [TENTHS, CENTS, FINE] = [decimals(1, 1), decimals(2, 2), decimals(4, 4)];
/** Without zeros at the end. */
export const [SHORT_TENTHS, SHORT_CENTS] = [decimals(0, 1), decimals(0, 2)];
