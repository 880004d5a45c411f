import koffi from 'koffi';

/** The functions of Windows that the thread calls, under the names that its documentation gives them. */

/** A handle or an address; null stands for none. */
export type Handle = bigint | null;

koffi.struct('POINT', { x: 'int32_t', y: 'int32_t' });
koffi.struct('MSG', {
  hwnd: 'void *',
  message: 'uint32_t',
  wParam: 'uintptr_t',
  lParam: 'intptr_t',
  time: 'uint32_t',
  pt: 'POINT',
});

const user32 = koffi.load('user32.dll');

export const RegisterWindowMessage = user32.func('uint32_t RegisterWindowMessageW(str16 name)');
export const CreateWindowEx = user32.func(
  `void *CreateWindowExW(uint32_t exStyle, str16 className, str16 title, uint32_t style, int x, int y, int width,
    int height, void *parent, void *menu, void *instance, void *parameter)`,
);
export const SetWindowLongPtr = user32.func('void *SetWindowLongPtrW(void *window, int index, void *value)');
export const DefWindowProc = user32.func(
  'intptr_t DefWindowProcW(void *window, uint32_t message, uintptr_t wParam, intptr_t lParam)',
);
export const GetMessage = user32.func(
  'int GetMessageW(_Out_ MSG *message, void *window, uint32_t first, uint32_t last)',
);
export const DispatchMessage = user32.func('intptr_t DispatchMessageW(const MSG *message)');
export const PostMessage = user32.func(
  'bool PostMessageW(void *window, uint32_t message, uintptr_t wParam, intptr_t lParam)',
);

export const SetProcessDPIAware = user32.func('bool SetProcessDPIAware()');
export const GetSystemMetrics = user32.func('int GetSystemMetrics(int index)');
export const CreateIconFromResourceEx = user32.func(
  `void *CreateIconFromResourceEx(const void *bytes, uint32_t size, bool isIcon, uint32_t version, int width,
    int height, uint32_t flags)`,
);
export const DestroyIcon = user32.func('bool DestroyIcon(void *icon)');

export const CreatePopupMenu = user32.func('void *CreatePopupMenu()');
export const AppendMenu = user32.func(
  'bool AppendMenuW(void *menu, uint32_t flags, uintptr_t id, str16 label)',
);
export const DestroyMenu = user32.func('bool DestroyMenu(void *menu)');
export const EndMenu = user32.func('bool EndMenu()');
export const GetCursorPos = user32.func('bool GetCursorPos(_Out_ POINT *place)');
export const SetForegroundWindow = user32.func('bool SetForegroundWindow(void *window)');
export const TrackPopupMenu = user32.func(
  'int TrackPopupMenu(void *menu, uint32_t flags, int x, int y, int reserved, void *window, void *rectangle)',
);

export const FindWindowEx = user32.func(
  'void *FindWindowExW(void *parent, void *after, str16 className, str16 title)',
);
export const GetWindowThreadProcessId = user32.func(
  'uint32_t GetWindowThreadProcessId(void *window, _Out_ uint32_t *processId)',
);
export const GetWindowLong = user32.func('int32_t GetWindowLongW(void *window, int index)');
export const SetWindowPos = user32.func(
  'bool SetWindowPos(void *window, intptr_t after, int x, int y, int width, int height, uint32_t flags)',
);

const shell32 = koffi.load('shell32.dll');

export const Shell_NotifyIcon = shell32.func('bool Shell_NotifyIconW(uint32_t change, const void *data)');
export const SetCurrentProcessExplicitAppUserModelID = shell32.func(
  'int32_t SetCurrentProcessExplicitAppUserModelID(str16 id)',
);

const ole32 = koffi.load('ole32.dll');

export const CoInitializeEx = ole32.func('int32_t CoInitializeEx(void *reserved, uint32_t model)');
export const CoCreateInstance = ole32.func(
  `int32_t CoCreateInstance(const void *classId, void *outer, uint32_t context, const void *interfaceId,
    _Out_ void **instance)`,
);
