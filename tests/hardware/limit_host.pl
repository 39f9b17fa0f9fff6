# Gives the loopback host of a tcm_loop module the limits of a FireWire host: 1024 sectors, in 128 segments.
use strict;
use warnings;

my ($path) = @ARGV;
open(my $file, '+<:raw', $path) or die "$path: $!\n";
my $module = do { local $/; <$file> };

# A module without a signature loads, but not one with a wrong signature.
my $mark = "~Module signature appended~\n";
if (substr($module, -length $mark) eq $mark) {
    my $length = unpack 'N', substr($module, -length($mark) - 4, 4);
    substr($module, -length($mark) - 12 - $length) = '';
}

# this_id, sg_tablesize, sg_prot_tablesize, max_sectors, max_segment_size, padding, dma_boundary
my $layout = 'lSSLLLQ';
my $own = quotemeta pack $layout, -1, 256, 0, 0xFFFF, 0, 0, 4095;
my $limited = pack $layout, -1, 128, 0, 1024, 0, 0, 0xFFFFFFFF;
my $found = $module =~ s/$own/$limited/g;
die "$path: this kernel's loopback host is another one\n" unless $found == 1;

seek($file, 0, 0);
truncate($file, 0);
print $file $module;
