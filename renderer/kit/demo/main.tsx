/*
 * Starts the demo page: settles the language, gathers the modules in groups/ and renders them as
 * sections below a row of links. The address decides what is shown first; after that, a click on a
 * group changes state without a new load. Language links do load the page again, because the
 * sample texts are fixed while the modules load.
 */
import dayjs from 'dayjs';
import { type ComponentType, StrictMode, useState } from 'react';
import { createRoot } from 'react-dom/client';
import { kitLanguages, LANGUAGE_ENTRY } from '../i18n';
import { ThemeProvider } from '../index';
import './demo.css';
import { demoLanguage } from './say';

/**
 * Shows every control in every state: `npx vite renderer/kit/demo`. Each file in groups/ is one section.
 * `?group=fields` shows that file alone, `?language=de` switches the language for good.
 */
interface Group {
  title: string;
  default: ComponentType;
}

const query = new URLSearchParams(location.search);
const language = query.get('language');
// The imported modules have already read the stored language at this point, so a new one only
// takes effect after a reload. The comparison ends the cycle: on the second run the stored value
// equals the one in the address.
if (language && language !== localStorage.getItem(LANGUAGE_ENTRY)) {
  localStorage.setItem(LANGUAGE_ENTRY, language);
  location.reload();
}

document.documentElement.lang = demoLanguage;
// Day.js names its locales in lower case, so a code with a region in capitals would not be found.
dayjs.locale(demoLanguage.toLowerCase());

const files = import.meta.glob<Group>('./groups/*.tsx', { eager: true });
/**
 * Cuts off './groups/' (9 characters) and '.tsx' (4), so './groups/fields.tsx' becomes 'fields'.
 * Moving the folder means changing the 9.
 */
const groups = Object.entries(files).map(([path, group]) => ({ name: path.slice(9, -4), ...group }));

function Demo() {
  // A click on a group's link starts its controls anew, also when they are already there.
  const [{ chosen, start }, setChosen] = useState({ chosen: query.get('group'), start: 0 });
  // Without a chosen group all sections are shown. The start number is part of each section's key,
  // so raising it makes React discard the old section with its state and mount a new one.
  return (
    <main className="demo">
      <nav className="demo-links" aria-label="Demo">
        <a href="?">all</a>
        {groups.map(({ name }) => (
          <a
            key={name}
            href={`?group=${name}`}
            onClick={(event) => {
              event.preventDefault();
              // Keeps the address in step, so a reload shows the same group, without adding an
              // entry to the browser's history.
              history.replaceState(null, '', `?group=${name}`);
              setChosen({ chosen: name, start: start + 1 });
            }}
          >
            {name}
          </a>
        ))}
        {kitLanguages.map((code) => (
          <a key={code} href={`?${chosen ? `group=${chosen}&` : ''}language=${code}`} lang={code}>
            {code}
          </a>
        ))}
      </nav>
      {groups
        .filter(({ name }) => !chosen || name === chosen)
        .map(({ name, title, default: Content }) => (
          <section key={`${name} ${start}`} className="demo-group">
            <h2>{title}</h2>
            <Content />
          </section>
        ))}
    </main>
  );
}

createRoot(document.getElementById('root')!).render(
  <StrictMode>
    <ThemeProvider>
      <Demo />
    </ThemeProvider>
  </StrictMode>,
);
