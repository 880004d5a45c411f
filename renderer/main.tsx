import { contents } from './contents';
import { openWindow } from './foundation/app-root';

void openWindow(contents);
