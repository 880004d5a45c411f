import { readWindowsAuthorities } from '../../platform/network/windows-authorities';

process.stdout.write(JSON.stringify(readWindowsAuthorities()));
