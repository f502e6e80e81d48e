// Extensions colour their status lines through a theme. Without a terminal, the text stays as it is.

export interface Theme {
  readonly name: string;
  fg(colour: string, text: string): string;
  bold(text: string): string;
}

function plainTheme(name: string): Theme {
  return { name, fg: (_colour, text) => text, bold: (text) => text };
}

let theme = plainTheme("system");

export function initTheme(name = "system"): void {
  theme = plainTheme(name);
}

export function currentTheme(): Theme {
  return theme;
}
